/*
 * Checks the reading helpers on fixed samples: unpacking of formatted text, decoding by code page,
 * normalizing of subjects, and the writing of a mail file. The last test parses the written file
 * with a separate mail parser, so it checks what a mail program would see and not the exact bytes.
 */
import PostalMime from "postal-mime";
import { expect, it } from "vitest";
import { fakeItem } from "../testing/fake-archive.ts";
import { decodeText } from "./decode-text.ts";
import { decompressRtf } from "./decompress-rtf.ts";
import { normalizeSubject } from "./source-uid.ts";
import { writeMailFile } from "./write-mail-file.ts";

/**
 * One shared error, so that the test can find the very thing an attachment threw among the told
 * losses.
 */
const DAMAGE = new Error("damaged");

// The examples of the format's description.
it.each([
  [
    "2d0000002b0000004c5a4675f1c5c7a703000a007263706731323542320af32068656c090020627705b06c647d0a800fa0",
    String.raw`{\rtf1\ansi\ansicpg1252\pard hello world}`,
  ],
  ["1a0000001c0000004c5a4675e2d44b51410004205758595a0d6e7d010eb0", String.raw`{\rtf1 WXYZWXYZWXYZWXYZWXYZ}`],
  ["12000000040000004d454c41000000007b5c7d00", String.raw`{\}`],
])("unpacks formatted text", (packed, rtf) => {
  expect(decompressRtf(Buffer.from(packed, "hex"))).toBe(rtf);
});

// The last rows cover a code page of 99999 and none at all, where text must still come out.
it.each([
  [932, "82a0", "あ"],
  [50220, "1b244224221b2842", "あ"],
  [1251, "cff0", "Пр"],
  [20127, "c3a9", "é"],
  [99999, "c3a9", "é"],
  [undefined, "e9", "é"],
])("reads code page %s", (codePage, bytes, text) => {
  expect(decodeText(Buffer.from(bytes, "hex"), codePage)).toBe(text);
});

it("knows a subject by what stands behind its prefixes", () => {
  // Prefixes go in any case, with spaces before the colon and several in a row. The "re" at the
  // end stays, since only the start is stripped.
  expect(normalizeSubject(" RE: Fwd : fw:Budget: re ")).toBe("budget: re");
});

it("makes a file of a mail that mail programs open, without what is damaged of its attachments", async () => {
  // The recipients cover a bare name with a comma, a quoted address and an address in parentheses.
  // The subject's line breaks must not cut its header in two.
  const item = fakeItem(
    {
      senderName: "Änn",
      senderEmail: "ann@x.org",
      to: "Lee, Bob; 'cid@x.org'; Dan (dan@x.org)",
      subject: "Grüße\r\n\r\nan alle",
      submission: new Date("2020-01-02T03:04:05Z"),
      html: "<p>Später</p>",
    },
    [DAMAGE, { name: "ä.txt", mimeType: "text/plain", read: () => Buffer.from("file") }],
  );
  const losses: unknown[] = [];
  const file = writeMailFile(item, (cause) => losses.push(cause));
  expect(losses).toEqual([DAMAGE]);
  const mail = await new PostalMime({ attachmentEncoding: "utf8" }).parse(file);
  // The list must match in length, so the damaged attachment may leave no empty part behind.
  expect(mail).toMatchObject({
    subject: "Grüße an alle",
    from: { name: "Änn", address: "ann@x.org" },
    date: "2020-01-02T03:04:05.000Z",
    to: [
      { name: "Lee, Bob", address: "" },
      { name: "", address: "cid@x.org" },
      { name: "Dan", address: "dan@x.org" },
    ],
    html: "<p>Später</p>",
    attachments: [{ filename: "ä.txt", content: "file" }],
  });
});
