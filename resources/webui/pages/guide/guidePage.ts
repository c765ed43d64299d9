// What the read pane shows while no mail is chosen, now and then: one thing that can be done.
import { expose, tell } from "../../common/bridge";
import { byId, el, icon } from "../../common/dom";

const guides: Record<
  number,
  [picture: string, mark: string, title: string, text: string, button: string, action: string]
> = {
  1: ["palette", "brush", "换一种颜色", "海蓝、森绿或砾红，窗口和页面一起换", "选择皮肤", "changeSkin"],
  2: ["person-bounding-box", "camera", "用上自己的头像", "收信的人一眼就认出你", "更换头像", "modifyMailAvatar"],
  3: [
    "people",
    "chat-left-text",
    "给常联系的人建一个群组",
    "写一个名字，就写给所有人",
    "新建邮件群组",
    "createMailQun",
  ],
  4: [
    "layout-text-window-reverse",
    "pencil",
    "常写的邮件做成模板",
    "称呼、日期和签名会自己填好",
    "管理模板",
    "gotoMailtemplate",
  ],
  5: ["globe", "envelope", "在浏览器里也能收信", "不在自己的电脑前时用得上", "打开网站", "gotowebsite"],
  6: ["envelope-at", "plus-lg", "把其他邮箱也放进来", "所有来信在一处看", "添加邮箱", "addAccount"],
  7: ["calendar3", "at", "工作和生活的邮箱分开收", "各有各的文件夹、签名和提醒", "添加邮箱", "addAccount"],
  8: [
    "file-earmark-text",
    "check-lg",
    "会议纪要不用从头写",
    "选一个模板，填上决定就好",
    "管理模板",
    "gotoMailtemplate",
  ],
  9: ["image", "star", "让窗口和心情相配", "换个颜色，只要一下", "选择皮肤", "changeSkin"],
  10: [
    "cloud",
    "arrow-repeat",
    "换了电脑，设置还在",
    "登录云帐号，帐号、签名和模板保持一致",
    "登录云帐号",
    "tavikLogin",
  ],
  13: ["people", "send", "一封信写给一群人", "群组里的人变了，不用改收件人", "新建邮件群组", "createMailQun"],
};

const index = Number(new URLSearchParams(location.search).get("pageIndex"));
const [picture, mark, title, text, button, action] = guides[index] ?? guides[1];
byId("page").append(
  el("div.picture", null, icon(picture, "big"), icon(mark, "small")),
  el("h1", null, title),
  el("p", null, text),
  el("button", { className: "b main", onclick: () => tell("ui.readMailEvent", { [action]: {} }) }, button),
);
expose({});
tell("onWebReady", {}); // not ready(): native code fills nothing in, so this page may be loaded again
