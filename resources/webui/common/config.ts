// What a webmail service adds below its users' mails, as a selector; "" names nothing.
export const AD_TAIL: string = "";
