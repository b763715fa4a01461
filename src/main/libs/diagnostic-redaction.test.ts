import { describe, expect, it } from "vitest";
import {
  redactEventSummary,
  redactFailureDetails,
  redactForEventStore,
  redactSqlParams,
} from "./diagnostic-redaction.ts";

const DIGEST = "0123456789abcdef".repeat(4);

describe("redactForEventStore", () => {
  it.each<[string, unknown, unknown]>([
    [
      "keeps identifying fields and numbers",
      { importId: "import-1", filePath: "/Users/ada/a.md", count: 3, done: true, error: null },
      {
        importId: "import-1",
        filePath: "[redacted:string chars=15 bytes=15]",
        count: 3,
        done: true,
        error: null,
      },
    ],
    ["finds a path by its value", { note: "see /tmp/a.txt" }, { note: "[redacted:path chars=14 bytes=14]" }],
    ["trusts safe keys", { status: "see /tmp/a.txt" }, { status: "see /tmp/a.txt" }],
    [
      "keeps the explanation of a failure, unless it quotes something",
      { a: { explanation: "The file is empty." }, b: { explanation: "/tmp/a.txt is empty." } },
      { a: { explanation: "The file is empty." }, b: { explanation: "[redacted:path chars=20 bytes=20]" } },
    ],
    ["finds an address", { note: "ask ada@example.org" }, { note: "[redacted:contact chars=19 bytes=19]" }],
    [
      "keeps the family of a mime type",
      { mimeType: "image/png", mime_type: "" },
      { mimeType: "image/*", mime_type: "[redacted:mime]" },
    ],
    ["measures text in characters and bytes", "äöü", "[redacted:string chars=3 bytes=6]"],
    ["never walks lists", { blocks: ["secret"] }, { blocks: { __redacted: "array", length: 1 } }],
    [
      "marks what is no plain data",
      { size: 5n, bytes: new Uint8Array(4), run: () => {} },
      { size: "[redacted:bigint]", bytes: "[redacted:buffer bytes=4]", run: "[redacted:value]" },
    ],
    [
      "summarises a stored attachment",
      { sha256: DIGEST, mime_type: "application/pdf", size_bytes: 10 },
      {
        __redacted: "resource-reference",
        hasSha256: true,
        hasResourceUri: false,
        mimeFamily: "application/*",
        sizeBytes: 10,
      },
    ],
    [
      "walks the record of a failure even when it holds a hash",
      { version: 1, kind: "primary-failure", hash: DIGEST },
      { version: 1, kind: "primary-failure", hash: "[redacted:hash chars=64 bytes=64]" },
    ],
    [
      "ends at the seventh level",
      { a: { a: { a: { a: { a: { a: { secret: 1, other: 2 } } } } } } },
      { a: { a: { a: { a: { a: { a: { __redacted: "object", keys: 2, maxDepthReached: true } } } } } } },
    ],
  ])("%s", (_, value, expected) => {
    expect(redactForEventStore(value)).toEqual(expected);
  });

  it("keeps the first fifty entries of a wide record", () => {
    const wide = Object.fromEntries(Array.from({ length: 60 }, (_, index) => [`n${index}`, index]));
    const redacted = redactForEventStore(wide) as Record<string, unknown>;
    expect(redacted).toMatchObject({ n49: 49, __truncatedKeys: 10 });
    expect(redacted).not.toHaveProperty("n50");
  });
});

describe("redactEventSummary", () => {
  it.each([
    [
      "import.failed",
      "Notes — failed at parsing — bad line — 7",
      "Notes — failed at parsing — [redacted:error-message chars=12 bytes=14]",
    ],
    ["import.failed", "Notes — bad line", "Notes — [redacted:error-message chars=8 bytes=8]"],
    ["import.failed", "Notes", "Notes"],
    ["update.completed", "Mail of ada@example.org", "[redacted:contact chars=23 bytes=23]"],
    ["update.completed", "12 notes", "12 notes"],
    ["chat.completed", "Mail of ada@example.org", "Mail of ada@example.org"],
  ])("%s: %s", (type, summary, expected) => {
    expect(redactEventSummary(type, summary)).toBe(expected);
  });
});

it("hides what a failure says and keeps what it is called", () => {
  const details = {
    name: "ParseError",
    code: "E1",
    message: "bad /home/ada/a.md",
    stack: "at x",
    inspect: "",
  };
  expect(redactFailureDetails(details)).toEqual({
    name: "ParseError",
    code: "E1",
    message: "[redacted:path chars=18 bytes=18]",
    stack: "[redacted:stack chars=4 bytes=4]",
    inspect: "",
  });
});

it("tells only the kind and size of SQL parameters", () => {
  expect(redactSqlParams([1, "abc", null, 2n, Buffer.from("ab"), [1], { a: 1 }])).toEqual([
    1,
    "[redacted:string length=3]",
    null,
    "[redacted:bigint]",
    "[redacted:buffer bytes=2]",
    "[redacted:array length=1]",
    "[redacted:object keys=1]",
  ]);
  expect(redactSqlParams()).toBeUndefined();
});
