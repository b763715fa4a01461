import { describe, expect, it } from "vitest";
import { truncateConsoleValue, truncateLogValue } from "./truncate-log-value.ts";

const sentence = "a b ".repeat(50);
const digest = "0123456789abcdef".repeat(10).slice(0, 150);

describe.each([
  ["truncateLogValue", truncateLogValue],
  ["truncateConsoleValue", truncateConsoleValue],
])("%s", (_name, truncate) => {
  it.each([
    [sentence, sentence],
    [`${sentence}c`, `${sentence}... [truncated 1 chars]`],
    ["data:,", "data:,... [base64 data, 6 chars]"],
    [digest, `${digest.slice(0, 50)}... [base64 data, 150 chars]`],
    ["imported", "imported"],
    [new Date(0), "1970-01-01T00:00:00.000Z"],
  ])("shortens %j", (value, shortened) => {
    expect(truncate({ list: [value, 1, null] })).toEqual({ list: [shortened, 1, null] });
  });
});

describe("nesting", () => {
  const nested = (levels: number): unknown => (levels === 0 ? "core" : { in: nested(levels - 1) });
  const depthOf = (value: unknown) => JSON.stringify(value).split('"in"').length - 1;

  it("ends after ten levels in a plain line and never in a console line", () => {
    expect(JSON.stringify(truncateLogValue(nested(12)))).toContain("[max depth exceeded]");
    expect(depthOf(truncateLogValue(nested(12)))).toBe(10);
    expect(truncateConsoleValue(nested(12))).toEqual(nested(12));
  });
});
