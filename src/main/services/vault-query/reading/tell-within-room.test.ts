import { expect, it } from "vitest";
import { estimateTokens } from "../../../libs/estimate-tokens.ts";
import { NOTHING_READS_ON, type ReadsOn } from "./tell-part.ts";
import { beginningsOf, tellBeginning, tellWithinRoom } from "./tell-within-room.ts";

const readOn = (offset: number): ReadsOn => ({ tool: "file.read", input: `offset ${offset}` });
const TEXTS = [
  "Short.",
  "The heron fishes. ".repeat(500),
  "玫瑰".repeat(2000),
  "2026-01-02,1371.77\n".repeat(500),
];

it.each([
  ["all of it", () => NOTHING_READS_ON, 1000],
  ["half of it where the reader can read on", readOn, 500],
])("leaves short texts whole, and shares the rest of the room: %s", (_, readsOnAt, most) => {
  const tellings = TEXTS.map(
    (text) => (mostTokens: number) => tellBeginning(beginningsOf(text, readsOnAt), mostTokens),
  );
  const [short, ...long] = tellWithinRoom(tellings, 1000);
  expect(short).toEqual({ text: "Short." });
  const sizes = long.map(({ text }) => estimateTokens(text));
  for (const size of sizes) expect(size).toBeGreaterThan(most / 3 - 10);
  expect(sizes.reduce((sum, size) => sum + size, 0)).toBeLessThanOrEqual(most);
  expect(tellWithinRoom(tellings, 50_000).map(({ text }) => text)).toEqual(TEXTS);
});

it("names the place from which on a text is missing, unless there is hardly room for its words", () => {
  const text = "The 🦩 fishes. ".repeat(200);
  const { text: told, readsOn } = tellBeginning(beginningsOf(text, readOn), 100);
  const [, beginning = "", offset] = /^(.*)\n\n\[.*file\.read, offset (\d+)\.\]$/s.exec(told) ?? [];
  expect(text.startsWith(beginning)).toBe(true);
  expect(beginning).toHaveLength(Number(offset));
  expect(readsOn).toEqual(readOn(Number(offset)));
  expect(tellBeginning(beginningsOf(text, readOn), 30).text).toMatch(/^The 🦩 fishes\..*stands here\.\]$/s);
});
