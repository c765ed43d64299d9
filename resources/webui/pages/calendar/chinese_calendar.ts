// The days of the Chinese calendar from 1900 to 2100, as they are published. Browsers compute them, and put a month whose
// new moon falls close to midnight in Beijing on the wrong day: February 2027, with the new year, is one.

// A year in base 36, from the highest bit: the months that have 30 days and not 29 (13 bits, the first one lowest); the
// month after which one is inserted, or 0 (4 bits); days from 20 January to the new year (5 bits).
const firstYear = 1900;
const years = (
  "1s45n 0kkda 1553n 1qmcp 0hogr 0tslr 1nxxh 0f7ko 0vvnx 1tiki 0kkd1 249fu 0vb4t 0sx01 1m2ee 07imx 0f7ym 0w20z 12djq 2b2ss " +
  "14xlr 10xeb 21w2w 0t1cr 07m6o 1ozgk 0j6l4 156od 2dvsz 14xlh 10xxm 0eios 0t1qp 1gkh2 0vw2h 0j6kv 15jdw 0kgt2 1rf8r 0tpge " +
  "0eioj 0t3gn 0tzq2 0f7kg 24scl 0wpaw 0vpcd 22nnm 0tq8l 1nht5 0en18 0tzpt 1ov53 0g00p 12bym 2aa90 11c0n 0tqff 0tr19 0ezo3 " +
  "0u30o 0ufiy 0j5sg 1556t 1553s 0ho25 0zdcx 0tslw 1nzl6 0f7ks 0w1zl 1tinb 0vswq 0vb4e 1qmpv 0sx06 1m2h7 07in1 0f8r6 0w24o " +
  "12djv 124gg 29vnp 10xeg 21w7h 0t1cv 07m6s 0g1c9 0j6zg 156oh 2dvvr 14xlm 10xsf 0t1er 0t1qt 1mjgr 09ezi 0j6z6 1s0iw 0kgt7 " +
  "0igwg 1ngxw 0eion 0t3bg 1nzgi 0f7kk 24sfd 0wpb1 0vpci 22nqe 0tq8p 0ejgu 0tzsz 0u2vp 1ov8r 0gcny 12byr 2aabs 11c0r 0zci8 " +
  "1ni4l 0ezo7 0u2vg 1oy82 0j5sl 1558p 0k2l8 0hogh 0zdeu 0zl7c 0f18u 0ufz7 0w1zq 1tisr 0vswu 0vb4j 21vbc 0sx0a 0d43z 0f1r8 " +
  "0fy1j 0w2do 24r42 124gl 29vqi 10xek 0t0y9 1m36u 0d8gp 0g171 12e03 15jbq 2dvyk 14xlq 10xsj 0t1hk 0t1qy 0dl3j 0j72c 0kljr " +
  "0kgst 14y1t 0igwk 1nh0p 0eios 0t3bk 1nzja 0f7kp 0w0em 1tfgj 0vpqu 22oln 0tq8u 0ejgy 0tzuv 0u2vu 0fwuo 0wps4 12byv 11c0d " +
  "28aqq 0zcwk 1z3e1 0ezoc 0u2vl 1oyau 0j5sp 1553i 1458k 0idqt 0zdhm 0d44d 0f1n6 0ug1z 0w2e2 0kkcw 1t0ud 0vb4n 0tma4 1lw01 " +
  "0d444"
)
  .split(" ")
  .map(year => parseInt(year, 36));

const newYear = (year: number) => Date.UTC(year, 0, 20) / 864e5 + (years[year - firstYear] & 31);
const months = ["正", "二", "三", "四", "五", "六", "七", "八", "九", "十", "十一", "腊"];
const tens = ["初", "十", "廿", "三"],
  ones = ["十", "一", "二", "三", "四", "五", "六", "七", "八", "九"];

// "初二", on the first day of a month the month; "" of a day that the table does not have.
export function chineseDay(date: Date): string {
  const today = Math.floor(date.getTime() / 864e5);
  let year = date.getUTCFullYear();
  if (today < newYear(year) || year - firstYear >= years.length) --year;
  const bits = years[year - firstYear];
  let day = today - newYear(year);
  if (bits === undefined) return "";
  const inserted = (bits >> 5) & 15;
  for (let month = 0; month < (inserted ? 13 : 12); ++month) {
    const length = (bits >> (9 + month)) & 1 ? 30 : 29;
    if (day >= length) {
      day -= length;
      continue;
    }
    const isInserted = inserted > 0 && month === inserted;
    if (day === 0) return `${isInserted ? "闰" : ""}${months[inserted && month >= inserted ? month - 1 : month]}月`;
    ++day;
    return day === 10 ? "初十" : day === 20 ? "二十" : day === 30 ? "三十" : tens[Math.floor(day / 10)] + ones[day % 10];
  }
  return "";
}
