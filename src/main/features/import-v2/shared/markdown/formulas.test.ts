/*
 * Checks which parts of a text the parser takes for formulas and which stay text, code or
 * addresses. formulasIn parses a text and gathers the values of its formula nodes, which still
 * have their signs, such as `$`; the last test and the one on blocks look at the tree or the
 * blocks instead.
 */
import { visit } from "unist-util-visit";
import { describe, expect, it } from "vitest";
import { parseMarkdown } from "../../parsing/markdown/parse-markdown.ts";
import { blockifyMarkdown } from "./blockify-markdown.ts";

function formulasIn(text: string): string[] {
  const formulas: string[] = [];
  visit(parseMarkdown(text), "formula", ({ value }) => {
    formulas.push(value);
  });
  return formulas;
}

/**
 * Outside of a formula `*b*` would be emphasis, the two blanks a hard line break and `- c` a list
 * item.
 */
const MATRIX = "\\[\nA = \\begin{pmatrix} a_1 & *b* \\\\[2pt]  \n- c & < d > \\end{pmatrix}\n\\]";

describe("a formula", () => {
  it.each([
    "\\( E = mc^2 \\)",
    "\\(10\\)",
    "$$\\sum_{i=1}^n x_i$$",
    "$E = mc^2$",
    "$x$",
    "$f(x)$",
    "$\\alpha$",
    "$[a_1, b_1]$",
  ])("is kept as it was written: %s", (formula) => {
    // One formula stands in emphasis and one right before `-fold`, hence two results.
    expect(formulasIn(`So *${formula}*, that is_ ${formula}-fold.`)).toEqual([formula, formula]);
  });

  it("may have lines, rows, and signs that mean something else at the beginning of a line", () => {
    expect(formulasIn(`It is\n${MATRIX}\nso`)).toEqual([MATRIX]);
    // The quote marks go, but the `>` between a and b is part of the value.
    expect(formulasIn(`> It is\n> \\[\n> a > b\n> \\]`)).toEqual(["\\[\na > b\n\\]"]);
  });

  it("stands in a cell of a table with its lines", () => {
    expect(formulasIn("| a | b |\n|---|---|\n| \\(|x|\\) | $|y|^2$ |")).toEqual(["\\(|x|\\)", "$|y|^2$"]);
  });

  it("is no reason to cut a text", async () => {
    // Indented by two blanks, the first formula lies in the item; its block must have lost them
    // again.
    const text = `- one:\n\n  ${MATRIX.replaceAll("\n", "\n  ")}\n\n${MATRIX}`;
    const { blocks } = await blockifyMarkdown(text, "", "", {
      flavor: "gfm",
      includeFileRoot: false,
      stableIdContext: { noteId: "n", noteTitle: "", noteCreated: "", noteModified: "", notePath: "" },
    });
    expect(blocks.map(({ content }) => content)).toEqual(["- one:", MATRIX, MATRIX]);
  });
});

it.each([
  "It costs $5 and that $10.",
  "From $5-$10, or 5$ (or 10$).",
  "US$ 5, $20k/$30k and $5$",
  "Set $HOME/$USER and $PATH$ or $" + "{a}$.",
  "价格$5和10$。",
  "kill $$; echo $$",
  "\\[sic\\] and \\(see below\\)",
  "\\[https://a.example/?b=c\\]",
  "`\\(` and `\\)`, `$x$`",
  "```\n$x$ \\(y\\)\n```",
  "a \\\\(b\\\\)",
  "[x](https://a.example/$a_1$)",
])("is no formula: %s", (text) => {
  expect(formulasIn(text)).toEqual([]);
});

it("is no part of code or of an address, which stay as they are", () => {
  expect(parseMarkdown("    \\(x\\)\n\n[x](<a $x^2$>)").children).toMatchObject([
    { type: "code", value: "\\(x\\)" },
    { children: [{ type: "link", url: "a $x^2$" }] },
  ]);
});
