/*
 * Tests the cutting of texts first and then the translation built on it. `takePiece` is called in
 * a loop with tiny limits, to see where it cuts and that no character is lost. `translateInPieces`
 * gets a writer that only capitalizes, so the right result is known exactly, and writers that
 * refuse, to see when it cuts smaller and when it gives up.
 */
import { describe, expect, it } from "vitest";
import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import { type TextPiece, takePiece } from "./take-piece.ts";
import { refuse, type TextEngine, type TextOutcome } from "./text-engine.ts";
import { translateInPieces } from "./translate-in-pieces.ts";

describe("A text is cut", () => {
  // Both limits matter. The three Chinese sentences have 16 signs, fewer than 20, so it is the 13
  // tokens that cut them. A rose takes two UTF-16 units: nine of them after the `x` would fit into
  // 20, yet the tokens allow six.
  it.each([
    ["between paragraphs", "One. Two.\n\nThree. Four. Five.", ["One. Two.", "Three. Four. Five."]],
    [
      "at lines that end a sentence",
      "One two\nthree.\nFour. Five six",
      ["One two\nthree.", "Four. Five six"],
    ],
    ["between sentences", "One two. “Three!” Four five six", ["One two. “Three!”", "Four five six"]],
    [
      "between Chinese sentences",
      "春天来了。玫瑰开了。鸟儿在唱歌。",
      ["春天来了。玫瑰开了。", "鸟儿在唱歌。"],
    ],
    ["between words", "one two three four five six", ["one two three four", "five six"]],
    ["anywhere else", "x".repeat(24), ["x".repeat(20), "xxxx"]],
    ["but not through a character", `x${"🌹".repeat(12)}`, [`x${"🌹".repeat(6)}`, "🌹".repeat(6)]],
  ])("%s", (_, text, expected) => {
    const pieces: TextPiece[] = [];
    for (let start = 0; start < text.length; ) {
      const piece = takePiece(text, { chars: 20, tokens: 13 }, start);
      pieces.push(piece);
      // Stepping over the gap, too, puts the next start on a character that isn't blank, as
      // `takePiece` requires.
      start += piece.text.length + piece.gap.length;
    }
    expect(pieces.map((piece) => piece.text)).toEqual(expected);
    expect(pieces.map((piece) => piece.text + piece.gap).join("")).toBe(text);
  });
});

describe("A letter of 20,000 characters", () => {
  // One paragraph has 1711 characters; twelve of them with eleven gaps of two make 20,554.
  const paragraph = `Liebe Anna, ${"heute regnet es. ".repeat(100)}`.trim();
  const letter = Array.from({ length: 12 }, () => paragraph).join("\n\n");
  // Capitals keep the length and the blanks, so a lost gap or a doubled piece would show in the
  // comparison with the whole letter.
  const capitalize = async ({ text }: { readonly text: string }): Promise<TextOutcome> => ({
    ok: true,
    text: text.toUpperCase(),
    serviceMetadata: {},
  });
  const translate = (
    write: TextEngine["write"],
    findObjection = async (): Promise<string | undefined> => undefined,
  ) =>
    translateInPieces(
      { task: "translate", text: letter, signal: new AbortController().signal },
      { write },
      findObjection,
    );

  it("is translated whole", async () => {
    const pieces: string[] = [];
    const outcome = await translate((request) => {
      pieces.push(request.text);
      return capitalize(request);
    });
    expect(outcome).toMatchObject({ text: letter.toUpperCase() });
    // 20,554 characters in pieces of at most 6000 need four or more.
    expect(pieces.length).toBeGreaterThan(3);
    for (const piece of pieces) {
      expect(piece.length).toBeLessThanOrEqual(6000);
      expect(estimateTokens(piece)).toBeLessThanOrEqual(1700);
    }
  });

  it("is cut into shorter pieces where the model takes less than expected", async () => {
    // After such a refusal the limit becomes half of the refused piece and the same start is tried
    // again, so nothing is skipped. The smaller limit stays for the pieces that follow.
    const outcome = await translate(async (request) =>
      request.text.length > 2000 ? { ...refuse("Too long"), isTooLong: true } : capitalize(request),
    );
    expect(outcome).toMatchObject({ text: letter.toUpperCase() });
    // A model that refuses everything must not keep the loop halving forever: at 200 estimated
    // tokens or fewer the refusal is handed back.
    expect(await translate(async () => ({ ...refuse("Too long"), isTooLong: true }))).toMatchObject({
      ok: false,
    });
  });

  it("has no translation where a part of it has none, or nobody may read on", async () => {
    let count = 0;
    const failing = (request: { readonly text: string }) => {
      count += 1;
      return count === 3 ? Promise.resolve(refuse("It broke off")) : capitalize(request);
    };
    // Two pieces were already done by then. The exact comparison shows that the refusal carries
    // none of them.
    expect(await translate(failing)).toEqual(refuse("It broke off"));
    count = 0;
    expect(await translate(failing, async () => "Its source is closed")).toEqual(
      refuse("Its source is closed"),
    );
    // The objection is asked for after the first piece and before the second, so the writer's
    // third call, which would fail, isn't reached.
    expect(count).toBe(1);
  });
});
