/*
 * Checks what becomes of ChatGPT's own markup on its way from text to tree and to stored text.
 * Some cases look at the nodes of the first paragraph, others at the text that kestruneBlockParser
 * gives, and the last one runs two passes directly through parseMarkdown. Together they fix which
 * parts a reader sees, which stay as nodes with data, and which are left as plain text.
 */
import { describe, expect, it } from "vitest";
import { withoutChatgptSigns } from "../../../../../../shared/reading/chatgpt-signs.ts";
import { ContentParser } from "../content-parser.ts";
import { kestruneBlockParser } from "../parse-block.ts";
import { chatgptCitationMarkerPass } from "./chatgpt-citation-marker-pass.ts";
import { chatgptEntityReferencePass } from "./chatgpt-entity-reference-pass.ts";
import { parseMarkdown } from "./parse-markdown.ts";

const marked = (name: string, payload: string) => `\uE200${name}\uE202${payload}\uE201`;

/**
 * Looks only at the first block; for an empty tree it gives undefined, which fails toMatchObject.
 */
function inlineNodes(text: string) {
  const { ast } = ContentParser.parseByDatasource(text, "chatgpt").parsing;
  const [paragraph] = ast.children ?? [];
  return paragraph?.children;
}

describe("the markup of ChatGPT messages", () => {
  // The asterisks of the name would be emphasis if Markdown read them. Result numbers are
  // searchIndex plus one, so 0 and 2 show as [1, 3]; the turn is kept in the data but not shown.
  it("shows names and result numbers in place of its private characters", () => {
    const text = `${marked("entity", '["show", "M*A*S*H", 2]')} ran long.${marked("cite", "turn0search0\uE202turn1search2")}`;
    expect(inlineNodes(text)).toMatchObject([
      { type: "entityReference", value: "M*A*S*H", category: "show", name: "M*A*S*H", index: 2 },
      { type: "text", value: " ran long." },
      {
        type: "citationMarker",
        value: "[1, 3]",
        citations: [
          { turnIndex: 0, searchIndex: 0 },
          { turnIndex: 1, searchIndex: 2 },
        ],
        data: { datasource: "chatgpt" },
      },
    ]);
  });

  // A news index counts from zero, so turn0news3 shows as [4], while 【13†source】 already counts
  // from one and stays [13].
  it("also refers to news and to numbered pages", () => {
    expect(inlineNodes(`${marked("cite", "turn0news3")} and 【13†source】【2†L5-L9】`)).toMatchObject([
      { value: "[4]", citations: [{ citationKey: "turn0news3" }] },
      { value: " and " },
      { value: "[13]", citations: [{ citationKey: "13†source" }] },
      { value: "[2]", citations: [{ citationKey: "2†L5-L9" }] },
    ]);
  });

  // The underscores of a file name must not become emphasis. The word "source" is no file name, so
  // the second marker shows its result index 1 as [2].
  it("names the files that were searched", () => {
    expect(inlineNodes("As in 【4:0†report_a_b.pdf】【4:1†source】")).toMatchObject([
      { value: "As in " },
      {
        type: "citationMarker",
        value: "[report_a_b.pdf]",
        citations: [{ citationKey: "4:0†report_a_b.pdf" }],
      },
      { type: "citationMarker", value: "[2]" },
    ]);
  });

  it.each([
    ["a link", marked("url", "A *site*\uE202https://a.example/b_c_d"), "A *site*"],
    ["a list of news", marked("navlist", "News\uE202turn0news1\uE202turn0image2"), "News[2]"],
    ["a product", marked("product_entity", '["turn0product1","Pan_X_2"]'), "Pan_X_2"],
    ["pictures", marked("image_group", '{"query":["a *cat*","*b*"]}'), "a *cat*, *b*"],
    ["a formula", marked("genui", '{"math_block_v2":{"content":"y = wx"}}'), "$$y = wx$$"],
    [
      "products",
      marked("products", '{"selections":[["turn0product2","Pan"],["turn0product5","Pot"]]}'),
      "Pan\nPot",
    ],
    ["what it remembers", "tea memcite and cake", "tea and cake"],
    ["what a source confirms", "\uE203It rains.\uE204\uE206", "It rains."],
    ["a span that was cut off", "Rye\uE200cite\uE202turn0sea", "Rye"],
    ["what follows a broken span", "\uE200url\uE202x and more", "\uE200url\uE202x and more"],
  ])("keeps of other markup only what is meant for readers: %s", (_, text, shown) => {
    expect(kestruneBlockParser(`So: ${text}`, "chatgpt").text).toBe(`\uFFFCSo: ${shown}`);
  });

  // Markdown would read __init__ as strong text and the backslash before an underscore as an
  // escape. The empty marks prove that no formatting was made of them.
  it.each(["Call __init__ or __main__.py", "See C:\\_work\\.git and D:\\a\\_b_\\c"])(
    "leaves names and paths as they are: %s",
    (text) => {
      expect(kestruneBlockParser(text, "chatgpt")).toMatchObject({ text: `\uFFFC${text}`, marks: [] });
    },
  );

  // Escaped quotes must not end the name, and brackets inside the third text must not end the
  // list. That third text is a description here, not an index.
  it("takes the second text of a list for the name, whatever follows", () => {
    const names = [
      marked("entity", '["people","Richard \\"Dick\\" Feynman","A physicist [1918]"]'),
      marked("entity", '["turn0product5","Tab P11"]'),
      'entity["people","Ann","Of Rome [1]"]',
    ];
    const shown = 'Richard "Dick" Feynman, Tab P11, Ann';
    expect(kestruneBlockParser(names.join(", "), "chatgpt").text).toBe(`\uFFFC${shown}`);
    expect(withoutChatgptSigns(names.join(", "))).toBe(shown);
  });

  it("shows nothing where nothing is meant for readers", () => {
    expect(kestruneBlockParser(marked("i", "turn0image1"), "chatgpt").text.trim()).toBe("\uFFFC");
  });

  // Single quotes serve as well as double ones, and references may follow each other without a
  // gap: results 1 and 4 show as [2, 5].
  it("is also known without the private characters", () => {
    expect(inlineNodes("By entity['person','Ann',0] citeturn0search1turn0search4")).toMatchObject([
      { value: "By " },
      { type: "entityReference", name: "Ann" },
      { value: " " },
      { type: "citationMarker", value: "[2, 5]" },
    ]);
  });

  // A blank name, a missing name and a citation without a result each leave the whole span as one
  // text node, its private characters included.
  it.each([marked("entity", '["person"," ",0]'), marked("entity", '["person"]'), marked("cite", "nothing")])(
    "stays text when it says nothing: %j",
    (text) => {
      expect(inlineNodes(text)).toMatchObject([{ type: "text", value: text }]);
    },
  );

  // Code is no text node in the tree, so the passes do not reach into it.
  it("is code inside code", () => {
    const code = 'entity["a","*b*",1] citeturn0search1';
    expect(inlineNodes(`\`${code}\``)).toMatchObject([{ type: "inlineCode", value: code }]);
  });

  // Called without options, both passes keep the original, so the values are the source spans
  // rather than "Ann" and "[1]".
  it("can be kept as it was written", () => {
    const reference = marked("entity", '["person","Ann",0]');
    const citation = marked("cite", "turn0search0");
    const passes = [chatgptEntityReferencePass(), chatgptCitationMarkerPass()];
    expect(parseMarkdown(reference + citation, "gfm", passes).children).toMatchObject([
      { children: [{ value: reference }, { value: citation }] },
    ]);
  });
});
