/*
 * Checks the text side of the editor without a DOM: typing commands, the look of lines, the way
 * from lines to stored paragraphs and back, instruction marks, and merging. Typing cases are
 * written as strings with bars for the caret; a helper turns them into lines and a selection, the
 * command runs, and another helper writes the result back as a string. Line keys are random, so
 * most comparisons use text, and keys are compared where a line's identity matters.
 */
import { describe, expect, it } from "vitest";
import { describeLine, findCode } from "./line-look.ts";
import { caretAt, createLine, type Line, rangeOf, replaceRange, type Writing } from "./lines.ts";
import { mergeParagraphs } from "./merge-paragraphs.ts";
import { type Paragraph, toggleInstruction, toLines, toParagraphs } from "./paragraphs.ts";
import { breakLine, dropLeadingMarks, indentItems, leaveBullet, toggleBox, toggleMarks } from "./typing.ts";

const textOf = ({ lines }: Pick<Writing, "lines">): string => lines.map(({ text }) => text).join("\n");
const write = (text: string): Line[] => text.split("\n").map(createLine);

/** A text in which | is the caret, or two of them are the ends of a selection. */
function at(marked: string): Writing {
  // Columns are counted without the bars: "a |word| b" gives 2 and then 2 + 4 = 6. One bar serves
  // as both anchor and focus. Since bars are taken out of the text, a table row can't be written
  // this way.
  const positions = marked.split("\n").flatMap((text, line) => {
    const [before, ...rest] = text.split("|");
    let column = 0;
    return rest.map((_, index) => {
      column += (index === 0 ? before! : rest[index - 1]!).length;
      return { line, column };
    });
  });
  return {
    lines: write(marked.replaceAll("|", "")),
    selection: { anchor: positions[0]!, focus: positions.at(-1)! },
  };
}

/**
 * Shows the focus alone, so a wrong anchor would go unnoticed in tests that compare this string.
 */
function mark({ lines, selection: { focus } }: Writing): string {
  return lines
    .map(({ text }, line) =>
      line === focus.line ? `${text.slice(0, focus.column)}|${text.slice(focus.column)}` : text,
    )
    .join("\n");
}

describe("writing", () => {
  // A new item takes over indent and sign, counts on from 3 to 4, and starts with an open box.
  // Breaking an empty item removes its bullet instead. Within code the indent is carried on, but
  // "-" is plain text there.
  it.each([
    ["- one|", "- one\n- |"],
    ["- one\n- |", "- one\n|"],
    ["  3. three| more", "  3. three\n  4. | more"],
    ["* [x] done|", "* [x] done\n* [ ] |"],
    ["> said|", "> said\n> |"],
    ["|- one", "\n|- one"],
    ["```\n  - a|", "```\n  - a\n  |"],
    ["```\n  a\n  ```|", "```\n  a\n  ```\n|"],
    ["plain|", "plain\n|"],
  ])("goes on from %j", (before, after) => expect(mark(breakLine(at(before)))).toBe(after));

  // Undefined stands for "nothing to do here": the caret isn't right behind the marks, or the line
  // is code.
  it.each([
    ["- |one", "|one"],
    ["## |Title", "|Title"],
    ["- o|ne", undefined],
    ["```\n- |one", undefined],
  ])("takes the marks away from %j", (before, after) => {
    const writing = dropLeadingMarks(at(before));
    expect(writing && mark(writing)).toBe(after);
  });

  it("moves items within their list, checks boxes and formats words", () => {
    expect(textOf(indentItems(at("- a\n- b|"), 1)!)).toBe("- a\n  - b");
    // "b" already lies one level below "a", the item above it, and can go no deeper.
    expect(indentItems(at("- a\n  - b|"), 1)).toBeUndefined();
    expect(indentItems(at("text|"), 1)).toBeUndefined();
    expect(textOf(indentItems(at("- a\n  - b|"), -1)!)).toBe("- a\n- b");
    expect(textOf(toggleBox(at("- [ ] a|")))).toBe("- [x] a");
    expect(mark(toggleBox(at("- a|")))).toBe("- [ ] a|");
    const bold = toggleMarks(at("a |word| b"), "**")!;
    expect(textOf(bold)).toBe("a **word** b");
    expect(textOf(toggleMarks(bold, "**")!)).toBe("a word b");
    // The stars around the word are bold ones, so asking for emphasis adds a star on either side
    // instead of taking one away.
    expect(textOf(toggleMarks(at("**|word|**"), "*")!)).toBe("***word***");
    // The heading mark and the space at the end were selected too, but stay outside the bold
    // marks.
    expect(textOf(toggleMarks(at("|# My |garden"), "**")!)).toBe("# **My** garden");
  });

  // With a bare caret the same command opens a pair, removes an empty one, or steps over marks
  // that close. In "***word|***" a single star passes one of the three. A space before the closing
  // marks moves behind them, and a pair around nothing but a space is dropped. The star in "2 * 3"
  // opens nothing, so it must not count as a partner.
  it.each([
    ["a |", "**", "a **|**"],
    ["a **|**", "**", "a |"],
    ["**|**", "*", "***|***"],
    ["***word|***", "*", "***word*|**"],
    ["***word*|**", "**", "***word***|"],
    ["- **word|**", "**", "- **word**|"],
    ["* *word|* more", "*", "* *word*| more"],
    ["**word |**", "**", "**word** |"],
    ["** |**", "**", " |"],
    ["`code|`", "`", "`code`|"],
    ["2 * 3 |*x*", "*", "2 * 3 *|**x*"],
    ["2*3 is *six|*", "*", "2*3 is *six*|"],
    ["**one** two|**three**", "**", "**one** two**|****three**"],
  ])("turns %j by %s into %j", (before, marks, after) =>
    expect(mark(toggleMarks(at(before), marks)!)).toBe(after),
  );

  it("ends marks without a step that could be taken back", () => {
    const writing = at("**word|**");
    // Compares by identity: stepping over the closing marks may move the selection, but has to
    // hand back the very same array of lines.
    expect(toggleMarks(writing, "**")!.lines).toBe(writing.lines);
  });

  it("keeps the caret away from bullets", () => {
    const { lines } = at("one\n- [ ] two|");
    // The second argument is where the caret was before. The text of "- [ ] two" begins at column
    // 6: coming from 9, column 0 becomes 6, while going left from 6 leads to the end of the line
    // above.
    const moved = (column: number, before: number) =>
      leaveBullet({ lines, selection: caretAt(1, column) }, caretAt(1, before)).focus;
    expect(moved(0, 9)).toEqual({ line: 1, column: 6 });
    expect(moved(5, 6)).toEqual({ line: 0, column: 3 });
    expect(moved(7, 6)).toEqual({ line: 1, column: 7 });
  });

  it("keeps the key of a line that is pushed down", () => {
    const lines = write("one\ntwo");
    // The break splits "two" into "" and "two". Because the first piece is empty and the last
    // isn't, the last inherits the key and the empty line gets a new one.
    const { lines: pushed } = replaceRange(
      lines,
      { start: { line: 1, column: 0 }, end: { line: 1, column: 0 } },
      "\n",
    );
    expect(pushed.map(({ key }) => key)).toEqual([lines[0]!.key, expect.anything(), lines[1]!.key]);
  });
});

describe("what a line looks like", () => {
  const looksOf = (text: string) =>
    describeLine(text).pieces.flatMap(({ text: shown, look, isMark }) => (isMark ? [] : [[shown, look]]));

  it.each([
    [
      "a **b *c* d** e",
      [
        ["a ", undefined],
        ["b ", "strong"],
        ["c", "strong emphasis"],
        [" d", "strong"],
        [" e", undefined],
      ],
    ],
    [
      "`**a**` ~~b~~",
      [
        ["**a**", "mono"],
        [" ", undefined],
        ["b", "struck"],
      ],
    ],
    [
      "[a](https://b.c/d_(e)) f",
      [
        ["a", "link"],
        [" f", undefined],
      ],
    ],
    [
      "see https://b.c/d_e, then",
      [
        ["see ", undefined],
        ["https://b.c/d_e", "link"],
        [", then", undefined],
      ],
    ],
    ["snake_case_name 2 * 3 * 4 C:\\a_b_", [["snake_case_name 2 * 3 * 4 C:\\a_b_", undefined]]],
  ])("formats %j", (text, pieces) => expect(looksOf(text)).toEqual(pieces));

  it("loses no character, whatever stands there", () => {
    const texts = [
      "- [x]  a",
      "1) b",
      "> > c",
      "#hash",
      "# ",
      "***",
      "**",
      "__a__b",
      "![p](kestrune://x)",
      "`",
      "*a**b*",
    ];
    for (const text of texts) {
      expect(
        describeLine(text)
          .pieces.map((piece) => piece.text)
          .join(""),
      ).toBe(text);
    }
    // 4,800 characters stay below the limit of 5,000, so the pattern really runs, and each star
    // looks in vain for a partner.
    const stars = "*a ".repeat(1_600);
    expect(
      describeLine(stars)
        .pieces.map((piece) => piece.text)
        .join(""),
    ).toBe(stars);
  });

  it("knows code by its marks, also while it has no end", () => {
    // The last fence doesn't end the block that "~~~" began, as an end must start with the same
    // marks as its opening.
    expect(findCode(write("a\n```js\n# b\n```\nc\n~~~\n```"))).toEqual([
      undefined,
      "code-begin",
      "code",
      "code-end",
      undefined,
      "code-begin",
      "code",
    ]);
  });
});

describe("paragraphs", () => {
  it("come back as the lines that they were", () => {
    // The empty first line goes to the title, later ones to the paragraph before them, and the one
    // between the fences stays in the code. List items are paragraphs of their own, while quote
    // and table rows are joined.
    const text =
      "\n# Title\n\n\nSome **text**\n- a\n- b\n> one\n> two\n\n```js\nlet a;\n\n```\n| a |\n| b |\nend";
    // The two breaks added here are missing from the text below, since empty lines at the very end
    // belong to no paragraph.
    const paragraphs = toParagraphs(write(`${text}\n\n`), []);
    expect(paragraphs.map(({ content }) => content)).toEqual([
      "Title",
      "Some text",
      "a",
      "b",
      "one\ntwo",
      "let a;",
      "| a |\n| b |",
      "end",
    ]);
    const lines = toLines(paragraphs);
    expect(textOf({ lines })).toBe(text);
    expect(toParagraphs(lines, paragraphs)).toEqual(paragraphs);
    // An empty line that is on the screen but not yet stored must survive, or the caret in it
    // would lose its place.
    expect(toLines(paragraphs, [...lines, createLine("")]).slice(0, -1)).toEqual(lines);
  });
});

describe("instructions", () => {
  it.each(["```\ncode\n", "said\n\n"])("that end with empty lines get no more of them: %j", (text) => {
    const stored = { sourceUid: "a", markdown: text, content: "" };
    const other = { sourceUid: "b", markdown: "theirs", content: "" };
    const lines = toLines([stored]);
    expect(textOf({ lines: toLines([stored], lines) })).toBe(text);
    // An empty line taken both from the paragraph and from the present lines would show up as a
    // repeated key.
    const keys = toLines([stored, other], lines).map(({ key }) => key);
    expect(new Set(keys).size).toBe(keys.length);
  });

  it("are marked where somebody writes, whatever is written there afterwards", () => {
    // The caret is in the second row of the quote, but the mark goes to the first, whose key
    // stands for the paragraph. Typing in the second row therefore leaves it alone.
    const quote = at("one\n> two\n> th|ree\n\n");
    const { lines, selection } = toggleInstruction(quote)!;
    const [one, two] = toParagraphs(lines, []);
    expect([one?.isInstruction, two?.isInstruction]).toEqual([undefined, true]);
    const longer = toParagraphs(replaceRange(lines, rangeOf(selection), "x").lines, []);
    expect(longer[1]?.isInstruction).toBe(true);
    const back = toggleInstruction({ lines: toLines([one!, two!], lines), selection })!;
    expect(back.lines).toEqual(quote.lines);
    // The caret's line is an empty one at the end, so there is no paragraph to mark.
    expect(toggleInstruction(at("one\n|"))).toBeUndefined();
  });

  // A half that has text keeps the mark; an empty line before or after gets none. A divided quote
  // is still one paragraph, so its first row alone carries the mark.
  it.each([
    ["Be brief.| Be kind.", [true, true]],
    ["- Be brief.| Be kind.", [true, true]],
    ["Be brief.|", [true, undefined]],
    ["|Be brief.", [undefined, true]],
    ["> Be| brief.", [true, undefined]],
  ])("are both halves of one that is divided: %j", (before, marked) => {
    const { lines } = breakLine(toggleInstruction(at(before))!);
    expect(lines.map(({ isInstruction }) => isInstruction)).toEqual(marked);
  });

  it("stay as whoever changed the mark wants it, while others write", () => {
    const plain = { sourceUid: "a", content: "a", markdown: "" };
    const marked = { ...plain, isInstruction: true } as const;
    const longer = { ...plain, content: "a2" };
    const merge = (...[base, here, elsewhere]: readonly Paragraph[]) =>
      mergeParagraphs([base!], [here!], [elsewhere!]).paragraphs;
    // Text and mark are merged separately. In turn: marked here and rewritten elsewhere, unmarked
    // here and rewritten elsewhere, rewritten here and marked elsewhere.
    expect(merge(plain, marked, longer)).toEqual([{ ...longer, isInstruction: true }]);
    expect(merge(marked, plain, { ...longer, isInstruction: true })).toEqual([longer]);
    expect(merge(plain, longer, marked)).toEqual([{ ...longer, isInstruction: true }]);
  });
});

describe("what was written in two places", () => {
  const base = ["a", "b", "c", "d"];
  // The first letter is the identity, so "a1" and "a2" are two versions of paragraph "a".
  const paragraphs = (...texts: readonly string[]): Paragraph[] =>
    texts.map((text) => ({ sourceUid: text[0]!, content: text, markdown: "" }));
  // "y" goes behind "c", and "z" then finds "y" already in place. Where no neighbour is left, as
  // for "z" beside "x", the end is taken. If nothing changed here, the other order is adopted
  // whole.
  it.each([
    ["changes of both", ["a1", "b", "c", "d"], ["a", "b", "c2", "d"], ["a1", "b", "c2", "d"]],
    [
      "new ones at their places",
      ["a", "x", "b", "c", "d"],
      ["a", "b", "c", "y", "z", "d"],
      ["a", "x", "b", "c", "y", "z", "d"],
    ],
    ["what one has deleted", ["a", "c", "d"], ["a", "b", "c"], ["a", "c"]],
    ["what one has deleted and the other changed", ["a", "c", "d"], ["a", "b2", "c"], ["a", "b2", "c"]],
    [
      "both texts of one paragraph",
      ["a1", "b", "c", "d"],
      ["a2", "b", "c", "d"],
      ["a1", "a2", "b", "c", "d"],
    ],
    ["what was added to a text that is all new", ["x"], ["z", "a", "b", "c", "d"], ["x", "z"]],
    ["the order of the other", base, ["d", "a", "b", "c"], ["d", "a", "b", "c"]],
  ])("joins %s", (_, here, elsewhere, merged) => {
    const result = mergeParagraphs(paragraphs(...base), paragraphs(...here), paragraphs(...elsewhere));
    expect(result.paragraphs.map(({ content }) => content)).toEqual(merged);
    // When both texts are kept, the second needs a new identity, or two paragraphs would share
    // one.
    expect(new Set(result.paragraphs.map(({ sourceUid }) => sourceUid)).size).toBe(merged.length);
    expect(result.isContested).toBe(merged.includes("a2"));
  });
});

it("The caret stands behind what was written", () => {
  // "\r\n" counts as one break. The column is the length of "yz" alone, because the "a" before the
  // caret stays on the line above.
  const { lines, selection } = replaceRange(
    write("ab"),
    { start: { line: 0, column: 1 }, end: { line: 0, column: 1 } },
    "x\r\nyz",
  );
  expect([textOf({ lines }), selection]).toEqual(["ax\nyzb", caretAt(1, 2)]);
});
