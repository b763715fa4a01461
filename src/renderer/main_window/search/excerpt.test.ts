import { expect, it } from "vitest";
import { takeExcerpt } from "./excerpt.ts";

const write = (text: string, search: string) =>
  takeExcerpt(text, search)
    .map((piece) => (piece.isMatch ? `[${piece.text}]` : piece.text))
    .join("");

const FILLER = "Nothing is told here that anybody looks for. ".repeat(20);

it("marks what was searched for in a short text", () => {
  expect(write("The old\n harbour, and HARBOURS.", 'harbour "the old" NOT sea')).toBe(
    "[The old] [harbour], and [HARBOUR]S.",
  );
  expect(write("No match", "harbour")).toBe("No match");
});

it("begins near the match where that would be out of sight", () => {
  expect(write(`${FILLER.slice(0, 180)} The harbour`, "harbour")).toMatch(/^… .{20,50} The \[harbour\]$/);
});
