/*
 * Checks that importing Markdown, writing it out and importing the result gives the same text,
 * blocks and marks. `write` parses a source and renders it through the Markdown registry, and
 * `read` parses a text for comparison. The sources themselves are not compared with the output, so
 * another spelling passes if it means the same to the parser.
 */
import { describe, expect, it } from "vitest";
import { kestruneBlockParser } from "../../../features/import-v2/parsing/parse-block.ts";
import { createDefaultTransformerRegistry } from "./create-default-transformer-registry.ts";
import { renderBlockAnnotations } from "./render-annotations.ts";
import { createTransformContextFactory } from "./transform-context-factory.ts";

/**
 * Registry and context are built once and shared by all cases.
 */
const registry = createDefaultTransformerRegistry(["markdown"]);
const context = createTransformContextFactory({
  targetFormat: "markdown",
  options: {},
  config: {},
  datastoreId: "1",
}).createMinimal();

function write(source: string) {
  const { text, blocks, marks } = kestruneBlockParser(source, "markdown", {});
  // `as const` makes this a tuple of two, which TypeScript needs to spread it into the fixed
  // parameters below. The renderer takes both annotations as JSON strings.
  const json = [JSON.stringify(blocks), JSON.stringify(marks)] as const;
  return renderBlockAnnotations(source, ...json, registry, context, text);
}

/** What the importer makes of a text, without the ids that it counts. */
function read(source: string) {
  const { text, blocks, marks } = kestruneBlockParser(source, "markdown", {});
  return {
    text,
    blocks: blocks.map(({ id, ...block }) => block),
    marks: marks.map(({ id, ...mark }) => mark),
  };
}

describe("Markdown that was imported is written so that the importer reads the same again", () => {
  // JavaScript halves the backslashes: `"\\# no"` is the Markdown `\# no`, whose text is "# no".
  // Written back without its backslash, that line would be read as a heading and the comparison
  // would fail.
  it.each([
    [
      "formatting",
      "Some *big* and **bold _both_** `co*de` text, ***all*** and x<sup>2</sup>, H<sub>2</sub>O",
    ],
    [
      "signs that are text",
      "\\*no\\* a_b_c \\_x\\_ 1 < 2 &amp;lt; \\<b> 5 * 3 \\`x\\` C:\\\\dir \\[a](b) a\\\\",
    ],
    ["lines that look like blocks", "text\n\\# no\n\\> no\n\\- no\n1\\. no\n\\+ no\n\\---\n\\==="],
    ["emphasis between words and signs", "<b>(a)</b>b **a**<i>b</i> <b>「是」</b>的 **ab**c"],
    [
      "links",
      '[a *b*](http://x.org "T") <https://y.org/_a_?b=1&c> https://x.org/a_b, www.x.org me@x.org [x](<a b(1.md>) \\![a](b)',
    ],
    ["pictures", "Look: ![a pic](a.png) and [![in a link](b.png)](http://x.org)"],
    ["headings", "# 1. One\n\n###### Six #x \\#\n\ntext"],
    [
      "nested lists",
      "- a\n- b\n  1. c\n     d\n  2. e\n     - f\n\n     second\n- [x] done\n- [ ] \\[x] open\n\n10. ten\n    ```js\n    x\n\n      y\n    ```\n11. eleven\n    > quote",
    ],
    ["loose lists", "1. a\n\n2. b\n\n3. c"],
    [
      "quotes and callouts",
      "> a\n> b\n>\n> > c\n>\n> - d\n\ntext\n\n> [!warning]- Mind *this*\n> body\n>\n> more",
    ],
    ["code", "text\n\n````md\n```js\n*a* | <b>\n```\n````\n\n`` a`b ``"],
    ["tables", "| a | b \\| c |\n|:--|--:|\n| *x* | `y \\| z` |\n|  | 2<br>3 |"],
    ["formulas", "Costs $5 and \\$6, but $x^2 * y_1$ and\n\n$$\na \\\\\n- b_{1} * c\n$$"],
    ["footnotes and wiki links", "See[^1] and [[Wiki page|alias]] and ![[embed.png]]\n\n[^1]: A *note*"],
    ["HTML", "a <kbd>x</kbd> List\\<String> <unknown>\n\n<div>hi <b>x</b></div>\n\nafter"],
  ])("%s", (_name, source) => {
    const { output, notes } = write(source);
    // The second argument of `expect` is the message, so a failure shows the Markdown that was
    // written.
    expect(read(output), output).toEqual(read(source));
    // Matching structure isn't enough: the writer must also have no notes to give.
    expect(notes).toEqual([]);
  });
});
