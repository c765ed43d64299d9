#!/usr/bin/env python3
"""Writes charsets.tsv: real-life texts in the bytes of many charsets, as Python's codecs make them.

Columns: label in the mail ("" for none), bytes in hexadecimal, text that a reader expects.
"""
import pathlib

LONG = {
    "zh": "各位同事：下周一上午十点在三楼会议室召开部门例会，请准时参加。会议内容包括上季度工作总结、本季度计划安排以及人员调整。谢谢！",
    "tw": "陳先生您好：感謝您的來信，我們將盡快為您處理訂單，如有任何問題請與客服中心聯絡。",
    "ja": "お世話になっております。明日の打ち合わせについてご連絡いたします。時間は午前十時から、場所は三階の会議室です。",
    "ko": "안녕하세요, 다음 주 월요일 오전 열 시에 회의실에서 부서 회의가 있습니다. 참석해 주시기 바랍니다. 감사합니다.",
    "ru": "Уважаемые коллеги, в понедельник в десять часов утра состоится совещание отдела. Просьба не опаздывать. Спасибо!",
    "fr": "Bonjour, voici le compte rendu de la réunion d'hier. Les élèves étaient très fâchés. À bientôt, Hélène",
    "de": "Sehr geehrter Herr Müller, bitte prüfen Sie die beigefügte Übersicht über die Größen. Schöne Grüße",
    "pl": "Dzień dobry, w załączniku przesyłam protokół z posiedzenia. Życzę miłego dnia.",
    "el": "Καλημέρα, σας στέλνω τα πρακτικά της συνάντησης.",
    "tr": "Günaydın, toplantı tutanağı ektedir. Teşekkürler, Şule",
    "he": "שלום, מצורף פרוטוקול הישיבה",
    "th": "สวัสดีครับ เอกสารแนบมาพร้อมนี้",
    "ro": "Bună ziua, vă trimit atașat procesul-verbal al ședinței. Mulțumesc!",
    "vi": "Xin chào, biên bản cuộc họp được đính kèm.",
}
rows = []


def add(label, codec, text):
    rows.append((label, text.encode(codec).hex(), text))


# The right label, also where the text holds what only the charset's successor has.
for label, codec, language in [
    ("gb2312", "gbk", "zh"), ("GBK", "gbk", "tw"), ("gb18030", "gb18030", "zh"), ("Big5", "big5", "tw"),
    ("Shift_JIS", "cp932", "ja"), ("euc-jp", "euc_jp", "ja"), ("ISO-2022-JP", "iso2022_jp", "ja"),
    ("euc-kr", "euc_kr", "ko"), ("ks_c_5601-1987", "cp949", "ko"), ("windows-1251", "cp1251", "ru"),
    ("KOI8-R", "koi8_r", "ru"), ("iso-8859-5", "iso8859_5", "ru"), ("ibm866", "cp866", "ru"),
    ("iso-8859-1", "latin_1", "fr"), ("ISO-8859-15", "iso8859_15", "de"), ("iso-8859-2", "iso8859_2", "pl"),
    ("windows-1250", "cp1250", "pl"), ("windows-1253", "cp1253", "el"), ("iso-8859-7", "iso8859_7", "el"),
    ("iso-8859-9", "iso8859_9", "tr"), ("iso-8859-8-i", "iso8859_8", "he"), ("windows-1255", "cp1255", "he"),
    ("tis-620", "tis_620", "th"), ("windows-874", "cp874", "th"), ("UTF-8", "utf_8", "vi"), ("utf-7", "utf_7", "zh"),
    ("utf-16le", "utf_16_le", "ja"), ("ISO-8859-16", "iso8859_16", "ro"),
]:
    add(label, codec, LONG[language])
add("gb2312", "gbk", "朱镕基 — 囍")
add("gb2312", "gb18030", "价格：€100，㑇")
add("Big5", "big5hkscs", "呢個係乜嘢")
add("Shift_JIS", "cp932", "①髙橋㈱～")
add("euc-kr", "cp949", "똠방각하 펲시콜라")
add("iso-8859-1", "cp1252", "“Smart” quotes – 5 €…")
add("us-ascii", "cp1252", "It’s here")
add(" \"windows-1252\" ".strip(' "'), "cp1252", "naïve café")

# No label, or one that the sender's program always writes.
for label in ("", "us-ascii", "iso-8859-1", "x-unknown"):
    for codec, language in [("gbk", "zh"), ("big5", "tw"), ("cp932", "ja"), ("euc_kr", "ko"), ("cp1251", "ru"),
                            ("koi8_r", "ru"), ("utf_8", "zh"), ("utf_8", "fr"), ("utf_8", "ru")]:
        add(label, codec, LONG[language])
add("", "cp1250", "<html><head><meta charset=windows-1250></head>Zażółć gęślą jaźń</html>")
add("", "euc_jp", LONG["ja"])
add("", "iso2022_jp", LONG["ja"])
add("", "cp1252", LONG["fr"])
add("", "cp1252", LONG["de"])
for text in ("会议", "请查收附件", "Re: 报价单", "张伟", "关于2024年度预算调整的通知", "发票.pdf"):
    add("", "gbk", text)
    add("iso-8859-1", "gbk", text)
for codec, text in [("big5", "會議通知"), ("cp932", "会議の件"), ("cp932", "ありがとうございます"), ("euc_jp", "会議の件"),
                    ("cp1251", "Привет"), ("cp1251", "Счёт на оплату"), ("cp1252", "Schöne Grüße, Jürgen Müller"),
                    ("cp1252", "Réunion")]:
    add("", codec, text)
add("iso-8859-1", "koi8_r", "<html><body><div class=\"text\"><p>" + LONG["ru"] + "</p></div></body></html>")
add("iso-8859-1", "cp1252", "été")
add("iso-8859-1", "cp1252", "Créée, née à Orléans")

# The wrong label.
add("utf-8", "gbk", LONG["zh"])
add("utf-8", "cp1252", LONG["fr"])
add("gb2312", "utf_8", LONG["zh"])
add("gb2312", "utf_8", "你好")
add("gb2312", "gbk", "一些")  # which also reads as UTF-8
add("gb2312", "big5", LONG["tw"])
add("Big5", "utf_8", LONG["tw"])
add("windows-1251", "utf_8", LONG["ru"])
add("iso-8859-1", "cp1252", "¡¡¡Feliz cumpleaños!!!")
add("iso-8859-1", "cp1252", "¡¡¡Última oportunidad!!! «¿Qué?»")
for label in ("utf-8", "gb2312", "iso-8859-1", "Shift_JIS"):
    add(label, "iso2022_jp", LONG["ja"])

# Units of 16 bits: with a mark, without one, in the order that the label denies, and under another label.
for text in ("Dear all,\u00a0see you", LONG["zh"], LONG["zh"][:20], "你好，附件已收到，谢谢。", LONG["ru"], "N,胜利 2024"):
    for codec in ("utf_16_le", "utf_16_be"):
        rows.append(("utf-16", text.encode(codec).hex(), text))
        rows.append(("iso-8859-1", ("\ufeff" + text).encode(codec).hex(), text))
    rows.append(("utf-16be", text.encode("utf_16_le").hex(), text))
for label in ("", "utf-8", "gb2312", "iso-8859-1"):
    add(label, "utf_16_le", "Dear all, see you")
    add(label, "utf_16_be", LONG["zh"] + " 10:00 " + LONG["tw"] + " 2024")

lines = ["\t".join(row) + "\n" for row in rows]
pathlib.Path(__file__).with_name("charsets.tsv").write_text("".join(lines), encoding="utf-8")
