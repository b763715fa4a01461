/*
 * Checks how Roam's syntax is read, in two ways. The first group sends text through the whole
 * parser and compares the stored text, marks and objects, so it also covers the order of the
 * passes. The second group calls single passes and helpers directly, with options the parser run
 * doesn't set. The helper inline builds the small tree such passes work on, and shown boils a
 * parser result down to what the tables list.
 */
import type { Root } from "mdast";
import { describe, expect, it } from "vitest";
import { ContentParser } from "../content-parser.ts";
import { kestruneBlockParser } from "../parse-block.ts";
import { findBalancedBrackets, findBalancedParens } from "./balanced-pairs.ts";
import { parseRoamDate } from "./parse-roam-date.ts";
import { parseRoamComponent } from "./roam-component-pass.ts";
import { classifyRoamEmbed, roamEmbedPass } from "./roam-embed-pass.ts";
import { roamTagPass } from "./roam-tag-pass.ts";
import { roamWikilinkPass } from "./roam-wikilink-pass.ts";

/**
 * The passes change a tree in place, so a test that compares before and after needs a fresh one.
 */
const inline = (value: string): Root => ({
  type: "root",
  children: [{ type: "paragraph", children: [{ type: "text", value }] }],
});

/**
 * Ranges count the block markers in the stored text, so the marked pieces are cut out of content
 * before the markers are taken away for the comparison.
 */
function shown(text: string) {
  const { text: content, blocks, marks } = kestruneBlockParser(text, "roam", { datastoreId: 7 });
  // A range such as "[3..7)" holds the numbers 3 and 7, which fit slice as they are because its
  // end is exclusive too.
  const markedText = (range: string) => content.slice(...(range.match(/\d+/g)!.map(Number) as [number]));
  return {
    text: content.replaceAll("\uFFFC", ""),
    objects: blocks.filter(({ selfClosing }) => selfClosing).map(({ type }) => type),
    marks: marks.map(({ type, range }) => `${type}(${markedText(range)})`),
  };
}

describe("a block of Roam", () => {
  // Single * and _ stay as written, unlike in Markdown: "5*3*2 _is_" has no marks, while __so__ is
  // emphasis. Marks are expected in stored order, by where they begin and the longer one first.
  it.each([
    ["#Öl, #Müller/ä. C#4", "Öl, Müller/ä. C#4", ["roam_tag(Öl)", "roam_tag(Müller/ä)"]],
    ["5*3*2 _is_ a_b", "5*3*2 _is_ a_b", []],
    ["* [*a*](<https://a.example/>) `*b*`", "* *a* *b*", ["link(*a*)", "code_inline(*b*)"]],
    [
      "**https://a.example** *b_c@d.example*",
      "https://a.example *b_c@d.example*",
      ["strong(https://a.example)", "link(https://a.example)", "link(b_c@d.example)"],
    ],
    ["[m](<mailto:a@b.example>) c_@d.example", "m c_@d.example", ["link(m)", "link(c_@d.example)"]],
    ["#tag and #[[two words]]", "tag and two words", ["roam_tag(tag)", "roam_tag(two words)"]],
    ["[[C#4 *or* __init__]] [[ ]]", "C#4 *or* __init__ [[ ]]", ["link(C#4 *or* __init__)"]],
    ["[[a [[b]] c]] [[a [[b]]", "a [[b]] c [[a [[b]]", ["link(a [[b]] c)"]],
    ["[**see**]([[Page Two]]) [*](((abcdefghi)))", "see *", ["link(see)", "strong(see)", "link(*)"]],
    ["<b>[[Rye]]</b> < 2", "<b>Rye</b> < 2", ["link(Rye)"]],
    ["On [[January 2nd, 2021]]", "On January 2, 2021", ["date(January 2, 2021)"]],
    ["^^:red::now^^ ^^**or** never^^", "now or never", "highlight(now) highlight(or never) strong(or)"],
    ["**Note: **__so__ it [[is]]**?**", "Note: so it is?", "strong(Note: ) emphasis(so) link(is) strong(?)"],
    ["https://a.example/#part `#no [[code]] {{x}}`", "https://a.example/#part #no [[code]] {{x}}", null],
  ])("reads %s", (text, content, marks) => {
    const result = shown(text);
    expect(result.text).toBe(content);
    // The short spelling is split at blanks behind a ")", so the blank within "highlight(or
    // never)" does no harm. Where a row has null, just the types of the marks are compared.
    if (marks) expect(result.marks).toEqual(typeof marks === "string" ? marks.split(/(?<=\)) /) : marks);
    else expect(result.marks.map((mark) => mark.split("(")[0])).toEqual(["link", "code_inline"]);
  });

  // The 7 in the expected address is the datastoreId handed to the parser; a block is addressed by
  // its id, a page by its encoded name.
  it.each([
    ["[the plan](<((abcdefghi))>)", "block/abcdefghi"],
    ["[it](<[[Page Two]]>)", "root/Page%20Two"],
  ])("leads on with %s", (text, place) => {
    const [link] = kestruneBlockParser(text, "roam", { datastoreId: 7 }).marks;
    expect(link!.attributes.url).toBe(`kestrune://internal/7/${place}`);
  });

  // The last row holds near misses: empty braces, an id of eight characters where the other rows
  // have nine, and braces that run over a line break. The id "_bcdefgh_" shows that underscores in
  // an id don't become emphasis.
  it.each([
    ["{{[[TODO]]}} call ((_bcdefgh_))", ["roam_component", "transclusion"]],
    ["{{[[video]]: https://a.example/b_c_d}}", ["roam_component"]],
    ["{{[[embed]]: ((abcdefghi))}} ![[((abcdefghi))]] ![[Page]]", Array(3).fill("transclusion")],
    ["![[plan.PNG?x=1]]", ["media"]],
    ["{{}} ((abcdefgh)) {{a\nb}}", []],
  ])("has objects in %s", (text, objects) => {
    expect(shown(text).objects).toEqual(objects);
  });

  it("tells an attribute from other paragraphs", () => {
    // Looks at the top nodes of the tree itself, since the stored form doesn't show which kind of
    // node a paragraph became.
    const types = (text: string) =>
      ContentParser.parseByDatasource(text, "roam-research").parsing.ast.children?.map(({ type }) => type);
    expect(types("Status:: done")).toEqual(["roamAttribute"]);
    expect(types("Due-date:: x\n\nstatus:: done")).toEqual(["paragraph", "paragraph"]);
    // With nothing behind it the name stays in the text; with a value, as in the next case, the
    // text holds the value alone, and links and tags in it are still read.
    expect(shown("Status::").text).toBe("Status:: ");
    expect(shown("By:: Ann [and](https://a.example) #b")).toMatchObject({ text: "Ann and b" });
  });

  it("keeps formulas in their line", () => {
    const { marks } = kestruneBlockParser("As $$x^2$$ shows", "roam");
    expect(marks).toMatchObject([{ type: "formula", attributes: { isInline: true } }]);
  });

  // Markdown wants the closing fence on a line of its own, but here it follows the code directly.
  // The [[0]] inside must not become a link.
  it("ends code where its last line ends", () => {
    expect(shown("```js\nlet a = b[[0]];```\n")).toMatchObject({ text: "let a = b[[0]];" });
  });

  it("is read in one pass, whatever is left open in it", () => {
    // Nothing here is ever closed. A finder that searched to the end anew from each of these
    // openings would need time that grows with the square of the length.
    const text = "[a]([[ #[[ {{ ".repeat(50_000);
    const tree = inline(text);
    for (const pass of [roamWikilinkPass(), roamTagPass(), roamEmbedPass()]) pass(tree);
    expect(tree).toEqual(inline(text));
  });
});

describe("the syntax of Roam", () => {
  it("knows what a link tells of its page", () => {
    // The empty object in the expected list stands for the blank between the two links, which
    // remains a text node.
    const tree = inline("[[Project/Plans/Q1]] [[roam/css]]");
    roamWikilinkPass({ pageExists: (name) => name === "roam/css" })(tree);
    expect(tree.children).toMatchObject([
      {
        children: [
          {
            data: { platform: { namespace: ["Project", "Plans"], leafName: "Q1", depth: 2, exists: false } },
          },
          {},
          {
            data: {
              platform: { isSpecialNamespace: true, exists: true },
              hProperties: { href: "/page/roam%2Fcss" },
            },
          },
        ],
      },
    ]);
  });

  it("follows the options of its passes", () => {
    // With hierarchical off "#a/b" stays text, yet "#[[a/b]]" is a tag. The validator refuses
    // "no", and what is refused stays joined to the text around it.
    const tree = inline("#a/b #[[a/b]] #no#a[[x]]#abc[[x]]");
    roamTagPass({ hierarchical: false, validator: (tag) => tag !== "no" })(tree);
    expect(tree.children).toMatchObject([
      {
        children: [
          { value: "#a/b " },
          { tag: "a/b", isMultiWord: true },
          { value: " #no#a[[x]]" },
          { tag: "ab" },
          { value: "c[[x]]" },
        ],
      },
    ]);
  });

  it("finds pairs with other pairs inside", () => {
    // The second argument is where the search begins. The end is exclusive: 2 plus the 13
    // characters of the match is 15.
    expect(findBalancedBrackets("x [[a [[b]] c]] d", 1)).toEqual({
      match: "[[a [[b]] c]]",
      content: "a [[b]] c",
      start: 2,
      end: 15,
    });
    // From place 1 the first pair has lost one of its opening signs, so the next whole pair is
    // found.
    expect(findBalancedParens("((a)) ((b))", 1)?.content).toBe("b");
    // The inner pair is closed but the outer one isn't, and the inner one is not given in its
    // stead.
    expect(findBalancedBrackets("[[a [[b]]", 0)).toBeUndefined();
  });

  // A relative date names no fixed day, hence the null year. Fields a row leaves out are not
  // checked.
  it.each([
    ["[[May 5th, 2021]]", { dateString: "May 5, 2021", parsed: { year: 2021, month: 5, day: 5 } }],
    ["[[2021-05-05]]", { format: "iso", parsed: { year: 2021, month: 5, day: 5 } }],
    ["[[Tomorrow]]", { format: "relative", parsed: { year: null } }],
  ])("reads the date %s", (text, date) => {
    expect(parseRoamDate(text)).toMatchObject(date);
  });

  it("reads what a component is made of", () => {
    // The type loses its brackets, and the value is kept as written even though its curly bracket
    // is never closed.
    expect(parseRoamComponent("[[query]]: {and: [[a]]")).toEqual({
      componentType: "query",
      componentValue: "{and: [[a]]",
      hasTypeWrappers: true,
      hasParameters: true,
    });
    expect(parseRoamComponent("DONE")).toMatchObject({ componentType: "DONE", componentValue: null });
  });

  it.each([
    ["((abcdefghi))", "block"],
    ["https://youtu.be/x", "youtube"],
    ["a.pdf", "pdf"],
    ["a.PDF", "page"],
    ["a.MP4", "video"],
    ["https://a.example", "other"],
  ])("takes an embedded %s for a %s", (target, kind) => {
    expect(classifyRoamEmbed(target)).toBe(kind);
  });
});
