/*
 * Checks the trees of `parseMarkdown` after all its steps, from the source text to the finished
 * nodes. The cases cover what becomes of HTML, front matter and line breaks, the formatting by
 * tags, the numbering of lists and the refusal of costly text. Most compare with `toMatchObject`,
 * so properties that are not listed may differ, but arrays must have the same length.
 */
import { describe, expect, it } from "vitest";
import { parseMarkdown } from "./parse-markdown.ts";

describe("a markdown tree for annotated text", () => {
  it("keeps line breaks, front matter and pieces of HTML among other text", () => {
    const prompt = "<prompt>\nBe brief.\n</prompt>";
    // The two spaces after "one" make a hard break, which has to come out as a text node with a
    // line feed.
    expect(parseMarkdown(`---\na: b\n---\none  \ntwo\n\n${prompt}`).children).toMatchObject([
      { type: "paragraph", children: [{ type: "text", value: "a: b" }] },
      { children: [{ value: "one" }, { type: "text", value: "\n" }, { value: "two" }] },
      { type: "paragraph", children: [{ type: "text", value: prompt }] },
    ]);
  });

  // With no other content at the root, the nodes keep their types, so that readers can tell that
  // the source is to be taken as a whole.
  it.each([
    ["HTML", "<p>\none\n</p>\n\n<p>two</p>", ["html", "html"]],
    ["front matter", "---\ntags: x\n---", ["yaml"]],
  ])("leaves a text alone that is nothing but %s", (_, text, types) => {
    expect(parseMarkdown(text).children.map(({ type }) => type)).toEqual(types);
  });

  it.each([
    ["A List<String> of <b> and </i>", ["A List", "<String>", " of ", "<b>", " and ", "</i>"]],
    [
      "why does <input type=text> lose it<!-- ? -->",
      ["why does ", "<input type=text>", " lose it", "<!-- ? -->"],
    ],
    ["~5 km~, ~/x~", ["~5 km~, ~/x~"]],
    ["one<br>two", ["one", "\n", "two"]],
    ["<span>one <u>two</u></span>", ["one ", "two"]],
  ])("keeps signs that format nothing: %s", (text, values) => {
    // Compares just the values of the paragraph's children, so a tag kept as text has to be a node
    // of its own, in its place among the others.
    expect(parseMarkdown(text).children).toMatchObject([{ children: values.map((value) => ({ value })) }]);
  });

  it("formats what stands between tags", () => {
    // The `<i>` stands within emphasis made by asterisks, which stands within `<b>`: tags have to
    // be paired at each depth by themselves.
    const text =
      'H<sub>2</sub>O <b>is *<i>wet</i>*</b>, <code>a_b</code> <a href="https://a.example">there</a>';
    expect(parseMarkdown(text).children).toMatchObject([
      {
        children: [
          { value: "H" },
          { type: "subscript", children: [{ value: "2" }] },
          { value: "O " },
          { type: "strong", children: [{ value: "is " }, { children: [{ type: "emphasis" }] }] },
          { value: ", " },
          { type: "inlineCode", value: "a_b" },
          { value: " " },
          { type: "link", url: "https://a.example", children: [{ value: "there" }] },
        ],
      },
    ]);
  });

  it.each(["s", "del", "strike"])("crosses out what stands between tags: %s", (tag) => {
    expect(parseMarkdown(`<${tag}>500</${tag}> 600`).children).toMatchObject([
      { children: [{ type: "delete", children: [{ value: "500" }] }, { value: " 600" }] },
    ]);
  });

  it("tells list items their place", () => {
    // The second item gets 3 + 1 = 4. The item of the nested bullet list is not ordered, so its
    // order is 0 though its start is 1.
    expect(parseMarkdown("3. a\n4. b\n   - c").children[0]).toMatchObject({
      children: [
        { ordered: true, start: 3, listOrder: 3 },
        { listOrder: 4, children: [{}, { children: [{ ordered: false, start: 1, listOrder: 0 }] }] },
      ],
    });
  });

  it("is refused to a text that would hold up an import", () => {
    // These are 40,000 asterisks in 80,000 characters, far below the limit on length, so it is the
    // markup that has the text refused.
    const marks = "*a* ".repeat(20_000);
    expect(() => parseMarkdown(marks)).toThrow("too much markup");
    // The same marks within a fence are no markup to the parser and must pass.
    expect(parseMarkdown(`\`\`\`\n${marks}\n\`\`\``).children).toMatchObject([{ type: "code" }]);
  });
});
