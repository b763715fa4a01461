/*
 * Runs readMime on small handwritten messages and compares the text, page and files that come out.
 * The cases cover charsets that are wrongly declared, damaged headers, parts shown within the
 * mail, and files packed as uuencode or winmail.dat. Messages are written as strings in which each
 * character stands for one byte, so that broken encodings can be spelled out.
 */
import { describe, expect, it } from "vitest";
import { readMime } from "./read-mime.ts";

/**
 * The "#" announces 3 bytes, and "0V%T" holds the values 16, 54, 5 and 52, which together make
 * "Cat". The lone backtick is a line of no bytes.
 */
const UUENCODED = "begin 644 cat.txt\n#0V%T\n`\nend\n";

/**
 * As UTF-8, "\x81" would become two bytes, and the charset cases would test something else.
 */
const message = (text: string) => Buffer.from(text, "latin1");

async function filesOf(text: string) {
  const { files } = await readMime(message(text));
  return files.map(({ filename, content }) => [filename, `${content}`]);
}

// The same word in different bytes. Where all letters beyond ASCII fail as UTF-8, the declaration
// is dropped and the word is saved; where one of them could be read, UTF-8 stands and the stray
// byte stays a replacement character.
it.each([
  ["cp850", "Gr\x81\xe1e", "Grüße"],
  ["unicode-1-1-utf-7", "Gr+APwA3w-e", "Grüße"],
  ["us-ascii", "Gr\xc3\xbc\xc3\x9fe", "Grüße"],
  ["us-ascii", "Gr\xfc\xdfe", "Grüße"],
  ["utf-8", "Gr\xfc\xdfe", "Grüße"],
  ["utf-8", "Gr\xc3\xbc\xdfe", "Grü\uFFFDe"],
  ["unheard-of", "Gr\xfc\xdfe", "Grüße"],
])("reads what is said to be %s", async (charset, body, expected) => {
  const { text } = await readMime(message(`Content-Type: text/plain; charset=${charset}\n\n${body}`));
  expect(text?.trim()).toBe(expected);
});

describe("a damaged message", () => {
  const type = "Content-Type: multipart/mixed; boundary=b";
  const parts = "--b\n\nText\n--b\nContent-Type: application/pdf; name=a.pdf\n\n%PDF\n--b--";

  // Both damages stand before the Content-Type line, so a header cut short there would lose the
  // boundary and with it the attachment.
  it.each([
    ["a separator", `Subject: x\n>From ann@x.org Mon Jan 01 10:00:00 2018\n${type}`],
    ["a line without its indentation", `Received: from a\nby b; Monday\n lost\n${type}`],
  ])("keeps its parts behind %s in its header", async (_, header) => {
    expect((await readMime(message(`${header}\n\n${parts}`))).text).toBe("Text");
    expect(await filesOf(`${header}\n\n${parts}`)).toEqual([["a.pdf", "%PDF"]]);
  });

  // The header comes last so that the first case can leave it out. In the case without a part, the
  // body uses "--c" although "b" is declared, and even that line must survive as text.
  it.each([
    ["no header", "  Dear Bob,\nhello\n\nAnn\n"],
    ["no blank line before its text", "Dear Bob,\nhello\n", "Subject: x\n"],
    ["no part", "--c\n\nText\n", `${type}\n\n`],
    ["half a type", "Text\n", "Content-Type: text\n\n"],
    ["an odd type", "Text\n", "Content-Type: plain/text; charset=utf-8\n\n"],
    ["no semicolon behind its type", "Text\n", "Content-Type: text/plain charset=utf-8\n\n"],
  ])("keeps its text when it has %s", async (_, text, header = "") => {
    expect((await readMime(message(header + text))).text).toBe(text);
  });
});

// Two carriage returns make two line ends, but together with a line feed they make just one.
it("keeps the lines of old computers", async () => {
  const { text } = await readMime(message("Subject: x\n\nOne\rTwo\r\rThree\r\r\nFour"));
  expect(text).toBe("One\nTwo\n\nThree\nFour\n");
});

// The names "body.txt" and "b" belong to two versions of the mail's own text, so neither is a
// file. The part "a.c" is one, and its content stays in the text as well.
it("keeps the files of texts that are shown within the mail", async () => {
  const part = (headers: string, text: string) => `--b\n${headers}\n\n${text}\n`;
  const versions =
    part('Content-Type: text/plain; name="body.txt"', "Hello") +
    part("Content-Type: text/html; name=b", "Hello");
  const mail =
    `Content-Type: multipart/mixed; boundary=a\n\n--a\nContent-Type: multipart/alternative; boundary=b\n\n${versions}--b--\n` +
    "--a\nContent-Type: text/plain\nContent-Disposition: inline; filename=a.c\n\nmain()\n--a--";
  expect(await filesOf(mail)).toEqual([["a.c", "main()"]]);
  expect((await readMime(message(mail))).text).toBe("Hello\nmain()");
});

it("takes the page of a newsletter that would run for no file", async () => {
  const page = "--b\nContent-Type: text/x-amp-html\n\n<html amp4email>\n";
  const mail = `Content-Type: multipart/alternative; boundary=b\n\n--b\n\nNews\n${page}--b--`;
  expect(await filesOf(mail)).toEqual([]);
  expect((await readMime(message(mail))).text).toBe("News");
});

// The larger share decides: a typed mail gives up its page and keeps its indentation, with the
// footer turned into text.
it.each([
  ["a typed mail with a footer", "text/plain", "Hello\n  indented and long", "text/html", "<p>List", false],
  ["a page with a footer", "text/html", "<p>Hello <b>Bob</b>, how are you?", "text/plain", "List", true],
])("reads %s as what it is", async (_, type, body, footerType, footer, isPage) => {
  const parts = `--b\nContent-Type: ${type}\n\n${body}\n--b\nContent-Type: ${footerType}\n\n${footer}\n--b--`;
  const { text, html } = await readMime(message(`Content-Type: multipart/mixed; boundary=b\n\n${parts}`));
  expect([html !== undefined, text]).toEqual([isPage, isPage ? expect.any(String) : `${body}\n\nList`]);
});

describe("uuencoded files", () => {
  it("are taken out of the text", async () => {
    const mail = `Subject: x\n\nLook\n\n${UUENCODED}\nWe begin 100 things`;
    expect(await filesOf(mail)).toEqual([["cat.txt", "Cat"]]);
    expect((await readMime(message(mail))).text).toBe("Look\n\n\nWe begin 100 things\n");
  });

  // The name of the part wins over "cat.txt" from within the encoded data.
  it("are decoded when they are attached", async () => {
    const part = "Content-Type: text/x-cat; name=mine.txt\nContent-Transfer-Encoding: x-uuencode";
    const mail = `Content-Type: multipart/mixed; boundary=b\n\n--b\n${part}\n\n${UUENCODED}--b--`;
    expect(await filesOf(mail)).toEqual([["mine.txt", "Cat"]]);
  });
});

describe("winmail.dat", () => {
  const number = (value: number, bytes = 4) => {
    const buffer = Buffer.alloc(bytes);
    buffer.writeUIntLE(value, 0, bytes);
    return buffer;
  };
  // One byte, the id, two bytes that the reader passes over, the length, the data, and a checksum
  // that may be zero because it is skipped unread.
  const attribute = (id: number, data: Buffer) =>
    Buffer.concat([number(2, 1), number(id, 2), number(6, 2), number(data.length), data, number(0, 2)]);
  const longName = Buffer.from("A long name.txt\0", "utf16le");
  // The first two properties are there to be stepped over: one has a value of 8 bytes, the other a
  // tag from 0x8000 on and thus a name before its value. A wrong size for either would make the
  // reader miss the third, the long name.
  const properties = Buffer.concat([
    number(3),
    number(0x40, 2),
    number(0x3007, 2),
    Buffer.alloc(8),
    number(0x03, 2),
    number(0x8001, 2),
    Buffer.alloc(16),
    number(0),
    number(7),
    number(1),
    number(0x1f, 2),
    number(0x3707, 2),
    number(1),
    number(longName.length),
    longName,
  ]);
  const container = Buffer.concat([
    number(0x223e9f78),
    number(1, 2),
    attribute(0x9002, Buffer.alloc(14)),
    attribute(0x8010, Buffer.from("ALONGN~1.TXT\0")),
    attribute(0x800f, Buffer.from("One")),
    attribute(0x9005, properties),
    attribute(0x9002, Buffer.alloc(14)),
    attribute(0x8010, Buffer.from("b.txt\0")),
    attribute(0x800f, Buffer.from("Two")),
  ]);
  const mailWith = (content: Buffer) =>
    "Content-Type: application/ms-tnef; name=winmail.dat\nContent-Transfer-Encoding: base64\n\n" +
    content.toString("base64");

  it("gives its files", async () => {
    const [itself, ...files] = await filesOf(mailWith(container));
    expect(itself?.[0]).toBe("winmail.dat");
    expect(files).toEqual([
      ["A long name.txt", "One"],
      ["b.txt", "Two"],
    ]);
  });

  it("gives those before the damage", async () => {
    // The cut takes the checksum and two bytes of "Two", so "b.txt" has a title but no content and
    // is left out.
    const files = await filesOf(mailWith(container.subarray(0, -4)));
    expect(files.slice(1)).toEqual([["A long name.txt", "One"]]);
  });
});
