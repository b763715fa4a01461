/*
 * Runs small archives through mboxReaderGenerator and compares the messages that come out. The
 * helper cuts the bytes into pieces of a chosen size, because the reader has to find the same
 * messages wherever a piece ends, even inside "From " or a line end. The cases share one archive
 * whose lines come close to the separator without being one. Others build their own input for
 * unescaped text, a byte order mark, the size limit and the header fields.
 */
import { createHash } from "node:crypto";
import { Readable } from "node:stream";
import { gzipSync } from "node:zlib";
import { describe, expect, it } from "vitest";
import { collect } from "../../../../framework/testing/collect.ts";
import { type MboxStreamOptions, mboxReaderGenerator } from "./mbox-reader-generator.ts";

/**
 * With the default of 1 MiB, these short archives arrive in one piece. A size of 1 splits each
 * separator and each CRLF.
 */
function read(archive: string | Buffer, options: MboxStreamOptions = {}, chunkBytes = 1 << 20) {
  const bytes = typeof archive === "string" ? Buffer.from(archive) : archive;
  const chunks = Array.from({ length: Math.ceil(bytes.length / chunkBytes) }, (_, index) =>
    bytes.subarray(index * chunkBytes, (index + 1) * chunkBytes),
  );
  return collect(mboxReaderGenerator(Readable.from(chunks), options));
}

/**
 * The first line lacks the space of "From " and belongs to no message. In the first message,
 * ">From" and ">>From" each lose one ">", while "> From" and a bare "From" stay as they are.
 */
const ARCHIVE = `Fromage, which is no message
From ann@x.org Mon Jan 01 10:00:00 2018
Subject: One

>From here
>>From there
> From afar
From

From bob@x.org Mon Jan 01 10:00:00 +0200 2018
From - Mon Jan 01
Subject: Two

Text`;

describe("a mail archive", () => {
  it.each([1, 3, 7, 1000])("is cut into messages, whatever pieces of %i bytes it comes in", async (size) => {
    const messages = await read(ARCHIVE, {}, size);
    // 10:00 at +0200 is 08:00 in universal time. Bob's message is empty because the next separator
    // follows at once, and a date without a year is read as 2001.
    expect(
      messages.map(({ returnPath, time, content }) => [returnPath, time?.toISOString(), `${content}`]),
    ).toEqual([
      ["ann@x.org", "2018-01-01T10:00:00.000Z", "Subject: One\n\nFrom here\n>From there\n> From afar\nFrom"],
      ["bob@x.org", "2018-01-01T08:00:00.000Z", ""],
      ["-", "2001-01-01T00:00:00.000Z", "Subject: Two\n\nText"],
    ]);
  });

  it.each(["\n", "\r\n"])("tells where each message lies in it, with line ends %j", async (lineEnd) => {
    const bytes = Buffer.from(ARCHIVE.replaceAll("\n", lineEnd));
    const messages = await read(bytes, {}, 11);
    expect(`${messages[0]!.content}`).not.toContain("\r");
    // Ranges begin at the first separator and lie back to back, so the sum of their lengths has to
    // reach the end of the archive.
    let end = bytes.indexOf("From ann");
    for (const [ordinal, { sourceByteRange: range }] of messages.entries()) {
      // Besides failing early, this narrows the union, so that byteOffset, byteLength and sha256
      // can be read below.
      if (range.status !== "eligible") throw new Error(range.reason);
      expect([range.globalOrdinal, range.byteOffset]).toEqual([ordinal, end]);
      end += range.byteLength;
      const source = bytes.subarray(range.byteOffset, end);
      // The hash covers the raw bytes with their "From " line and carriage returns, not the
      // converted content.
      expect(range.sha256).toBe(createHash("sha256").update(source).digest("hex"));
    }
    expect(end).toBe(bytes.length);
  });

  it.each([1, 7, 1000])(
    "may hold text that looks like a new message, in pieces of %i bytes",
    async (size) => {
      const text = "From here on:\n\nFrom page 5\nSee\nFrom http\nhttp://x.org\nFrom";
      // Message b opens by the header after it, c by its time. The closing "From " stays undecided
      // until the archive ends, and then counts as text.
      const archive = `From a\n\n${text}\n\nFrom b\nSubject: Two\n\nFrom c Mon Jan 01 10:00:00 2018\n\nThree\nFrom `;
      const messages = await read(archive, { keepsUnescapedText: true }, size);
      expect(messages.map(({ content }) => `${content}`)).toEqual([
        `\n${text}`,
        "Subject: Two",
        "\nThree\nFrom ",
      ]);
    },
  );

  it("may begin with a byte order mark", async () => {
    const [message] = await read("\uFEFFFrom a\nOne");
    // The mark takes 3 bytes, which the offset counts but the message doesn't: "From a\n" and
    // "One" make 10.
    expect(message).toMatchObject({
      content: Buffer.from("One"),
      sourceByteRange: { byteOffset: 3, byteLength: 10 },
    });
  });

  it("may be compressed, but then no message can be found again", async () => {
    const messages = await read(gzipSync(ARCHIVE), { gz: true });
    const reason = expect.stringContaining("Gzipped");
    expect(messages.map(({ sourceByteRange }) => sourceByteRange)).toEqual(
      [0, 1, 2].map((globalOrdinal) => ({ status: "ineligible-gzip", globalOrdinal, reason })),
    );
  });

  it("ends at a message that is too large, even if its line never ends", async () => {
    const archive = `From a\nOne\nFrom b\n${"x".repeat(500)}`;
    // The second message has 7 bytes of separator line and 500 of text, 507 in all: one too many
    // here, but just allowed by the limit of 507 below.
    const messages = mboxReaderGenerator(Readable.from([Buffer.from(archive)]), { maxMessageBytes: 506 });
    expect(`${(await messages.next()).value?.content}`).toBe("One");
    await expect(messages.next()).rejects.toMatchObject({
      code: "MBOX_MESSAGE_TOO_LARGE",
      globalOrdinal: 1,
      maxMessageBytes: 506,
      bytesSeen: 507,
      message: "Mbox message 1 exceeded 506 raw bytes",
    });
    expect(await read(archive, { maxMessageBytes: 507 })).toHaveLength(2);
  });
});

it("reads headers, flags and labels", async () => {
  const [message] = await read(
    "From a\nReceived: one\n\t two\nRECEIVED : three\nno field\nSubject: voil\u00E0\nStatus: RO\nX-Status: AF\n" +
      'X-Gmail-Labels: =?UTF-8?Q?Gel=C3=B6scht?=,, Inbox,Inbox,"Trips, by sea", "Cars, by sea"\n\nBody: none',
  );
  // A folded line joins the one before, names are trimmed and lower-cased, and a line without a
  // colon is kept under the empty name.
  expect([...message!.headers].slice(0, 3)).toEqual([
    ["received", ["one two", "three"]],
    ["", ["no field"]],
    ["subject", [Buffer.from("voil\u00E0").toString("latin1")]],
  ]);
  expect(message!.headers.has("body")).toBe(false);
  expect(message!.flags).toEqual(["\\Seen", "\\Answered", "\\Flagged"]);
  // Duplicates are dropped before labels are cut at their commas, so 'by sea"' stays twice while
  // Inbox appears once.
  const withCommas = ['"Trips', 'by sea"', '"Cars', 'by sea"'];
  expect(message!.labels).toEqual(["Gel\u00F6scht", "Inbox", ...withCommas]);
});
