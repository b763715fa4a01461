import { describe, expect, it, vi } from "vitest";
import { kestruneBlockParser } from "../parse-block.ts";
import { buildTelegramDomainAst } from "./build-telegram-domain-ast.ts";
import { buildIMessageAttachmentAst } from "./imessage-trees.ts";

/** The blocks by their types, and the words under each mark. */
function read(content: string, datasource: string, metadata?: Record<string, unknown>) {
  const { text, blocks, marks } = kestruneBlockParser(content, datasource, metadata);
  const marked = marks.map(({ type, range }) => {
    const [start, end] = range.match(/\d+/g)!.map(Number);
    return `${type}: ${text.slice(start, end)}`;
  });
  return { text, types: blocks.map(({ type }) => type), marked, blocks };
}

describe("messages of Telegram", () => {
  const entities = [
    { type: "plain", text: "See " },
    { type: "text_link", text: "docs", href: "https://a.example" },
    { type: "bold", text: "" },
    { type: "bold", text: " now" },
    { type: "hashtag", text: " #tag " },
    { type: "pre", text: "let a", language: "js" },
  ];

  it("show the formatting that stands beside their text", () => {
    const { text, marked } = read("See docs", "telegram", { original: { text_entities: entities } });
    expect(text).toBe("\uFFFCSee docs now #tag let a");
    expect(marked).toEqual(["link: docs", "strong:  now", "code_inline: let a"]);
  });

  it("of older exports have it in the text", () => {
    const original = { text: ["See ", { type: "italic", text: "this" }] };
    expect(read("See this", "telegram", { original }).marked).toEqual(["emphasis: this"]);
  });

  it("show crossed-out words, quotations and code like other sources", () => {
    const text_entities = [
      { type: "strikethrough", text: "Tuesday" },
      { type: "underline", text: " Wednesday\n" },
      { type: "blockquote", text: "When?\nAnd where?" },
      { type: "plain", text: "\n" },
      { type: "pre", text: "a {\n  b }", language: "css" },
      { type: "plain", text: "\n\nBye" },
    ];
    const content = `${text_entities.map(({ text }) => text).join("")}\nPlace: Mitte`;
    const { text, types, marked, blocks } = read(content, "telegram", { original: { text_entities } });
    expect(text).toBe(
      "\uFFFCTuesday Wednesday\uFFFC\uFFFCWhen?\nAnd where?\uFFFCa {\n  b }\uFFFC\nBye\nPlace: Mitte",
    );
    expect(types).toEqual(["paragraph", "blockquote", "paragraph", "fence", "paragraph"]);
    expect(marked).toEqual(["delete: Tuesday"]);
    expect(blocks[3]!.attributes).toEqual({ info: "css" });
  });

  it("show below their formatting what else they hold", () => {
    const original = { text_entities: [{ type: "bold", text: "Vote!" }] };
    const { text, marked } = read("Vote!\nPoll: Pizza?\nYes (3)", "telegram", { original });
    expect(text).toBe("\uFFFCVote!\nPoll: Pizza?\nYes (3)");
    expect(marked).toEqual(["strong: Vote!"]);
  });

  it.each([undefined, { original: { text: "a *b*" } }, { original: { text: "", text_entities: [] } }])(
    "without any formatting are plain text: %j",
    (metadata) => {
      expect(read("a *b*", "telegram", metadata).text).toBe("\uFFFCa *b*");
      expect(buildTelegramDomainAst("a", metadata).domain).toBeUndefined();
    },
  );
});

describe("posts and messages of X", () => {
  const urls = ["https://a.example/?x=1&y=2", "https://b.example"];
  const link = "https://t.co/a1";

  it.each([
    ["tweet", `a &lt; &amp;amp; ${link}, http://t.co/b2 ${link}`, `a < &amp; ${urls[0]}, ${urls[1]} ${link}`],
    ["tweet", `RT @ann: ${link}…`, `RT @ann: ${link}…`],
    ["tweet", `${link} https://t.co/picture`, `${urls[0]} https://x.example/photo/1`],
    ["dm-message", `&amp; ${link}`, `&amp; ${urls[0]}`],
  ])("are shown as %s with the targets of their links: %s", (blockType, written, shown) => {
    const media_link = { url: "https://t.co/picture", expanded_url: "https://x.example/photo/1" };
    const metadata = {
      processed_data: { blockType },
      entity: { properties: { urls } },
      original: { media_link },
    };
    expect(read(written, "x-twitter", metadata).text).toBe(`\uFFFC${shown}`);
  });
});

describe("messages of the phone", () => {
  const attachment = (id: string, properties: object, type = "Image") => ({
    component_id: id,
    entity_type: type,
    source: "metadata",
    placement: "inline",
    entity_properties: properties,
  });

  it("show each attachment once and in its place, even one that is missing", () => {
    const component_entities = [
      attachment("a", { resource_uri: "res://a.png" }),
      attachment("b", { filename: "lost.pdf" }, "Pdf"),
    ];
    const { text, types, blocks } = read("one\uFFFCtwo\uFFFC", "imessage", { component_entities });
    expect(text).toBe("\uFFFCone\uFFFC\uFFFCtwo\uFFFC");
    expect(types).toEqual(["paragraph", "media", "paragraph", "media"]);
    expect(blocks[3]!.attributes).toMatchObject({ mediaType: "document", filename: "lost.pdf" });
    expect(component_entities.map(({ source }) => source)).toEqual(["content", "metadata"]);
  });

  it("may have more places than attachments", () => {
    expect(buildIMessageAttachmentAst("\uFFFC", {})).toEqual({
      type: "root",
      metadata: { attachmentPlaceholders: { count: 1 } },
      children: [{ type: "paragraph", children: [{ type: "text", value: "" }] }],
    });
  });

  it("show what an app says, not its data", () => {
    const payload = JSON.stringify({ ldtext: "Ann's turn", an: "Chess" });
    expect(read(payload, "imessage", { payloadData: { provider: "chess" } }).text).toBe("\uFFFCAnn's turn");
    expect(read(payload, "imessage").text).toBe(`\uFFFC${payload}`);
  });
});

describe("paragraphs of Apple Notes", () => {
  const run = (text: string, more: object = {}) => ({ text, ...more });
  const paragraph = (paragraphStyle: number, more: object = {}) =>
    JSON.stringify({ text: "a b", paragraphStyle, characterRuns: [run("a "), run("b")], ...more });

  it.each([
    [0, ["heading"], { level: 1 }],
    [4, ["fence"], { info: "" }],
    [102, ["ordered_list", "list_item", "paragraph"], { order: 1 }],
    [3, ["paragraph"], {}],
  ])("of the style %d are %j", (style, types, attributes) => {
    const parsed = read(paragraph(style), "apple-notes");
    expect(parsed.types).toEqual(types);
    expect(parsed.blocks[0]!.attributes).toMatchObject(attributes);
    expect(parsed.text.replaceAll("\uFFFC", "")).toBe("a b");
  });

  it("can be tasks, done or not", () => {
    const isDone = (more: object) =>
      read(paragraph(103, more), "apple-notes").blocks[1]!.attributes.isChecked;
    expect([isDone({}), isDone({ checklistDone: true })]).toEqual([false, true]);
  });

  it("show formatting, attachments and tags", () => {
    const placeholder = { isAttachmentPlaceholder: true };
    const characterRuns = [
      run("site", { isBold: true, isStrikethrough: true, link: "https://a.example", emphasis: 9 }),
      run("\uFFFC", { ...placeholder, hashtag: "#tag" }),
      run("\uFFFC", { ...placeholder, attachmentIdentifier: "x", attachmentTypeUti: "public.mp3" }),
    ];
    const parsed = read(JSON.stringify({ text: "", characterRuns }), "apple-notes");
    expect(parsed.text).toBe("\uFFFCsite#tag\uFFFC");
    expect(parsed.marked.sort()).toEqual(["delete: site", "highlight: site", "link: site", "strong: site"]);
    expect(parsed.blocks[1]!.attributes).toMatchObject({ mediaType: "audio", attachmentIdentifier: "x" });
  });

  it("never show their raw data", () => {
    const log = vi.spyOn(console, "warn").mockReturnValue();
    expect(read("not json", "apple-notes").text).toBe("\uFFFCnot json");
    expect(read("2024", "apple-notes").text).toBe("\uFFFC2024");
    expect(read("[1]", "apple-notes").text).toBe("\uFFFC");
    log.mockRestore();
  });
});

describe("notes of Evernote", () => {
  it("show their formatting", () => {
    const note = `<div>Buy<en-todo checked="true"/> <b>mi&lt;lk</b></div>
      <ol start="4"><li style="--EN-checked : FALSE">x</li></ol><en-media hash="f" type="image/png" width="20px"/>after`;
    const parsed = read(note, "evernote");
    expect(parsed.marked).toEqual(["strong: mi<lk"]);
    const described = parsed.blocks.filter(({ attributes }) => Object.keys(attributes).length > 0);
    expect(described.map(({ type, attributes }) => [type, attributes])).toEqual([
      ["list_item", { markerType: "checkbox", isChecked: true }],
      ["ordered_list", { start: 4 }],
      ["list_item", { markerType: "checkbox", isChecked: false }],
      ["evernote_media", { hash: "f", type: "image/png", width: 20 }],
    ]);
    expect(parsed.blocks.at(-1)!.parents).toEqual(["paragraph"]);
  });

  it.each([
    ["<div>one<br/>two</div>", ["paragraph"]],
    ["<ul><li>one<br/>two<ul/></li></ul>", ["bullet_list", "list_item", "paragraph", "bullet_list"]],
    ["<div><en-todo/>one<br/>two</div>", ["bullet_list", "list_item", "paragraph"]],
  ])("keep the lines of %s apart", (note, types) => {
    const parsed = read(note, "evernote");
    expect(parsed.text).toContain("\uFFFCone\ntwo");
    expect(parsed.types).toEqual(types);
  });

  it("keep the lines and blanks of code", () => {
    const style = "--en-codeblock:true;--en-codeblockLanguage:js;";
    const lines = "<div>if (a) {</div><div><br/></div><div>  b();</div><div>}</div>";
    const { text, blocks } = read(`<div style="${style}">${lines}</div>`, "evernote");
    expect(text).toBe("\uFFFCif (a) {\n\n  b();\n}");
    expect(blocks).toMatchObject([{ type: "code_block", attributes: { language: "js" } }]);
  });

  it("have tasks where a line begins with a checkbox", () => {
    const tasks = '<div><en-todo checked="true"/>Call <b>Bo</b></div><div><en-todo/>Sleep</div>';
    const { text, types, blocks } = read(`<div>${tasks}</div>`, "evernote");
    expect(text).toBe("\uFFFC\uFFFC\uFFFCCall Bo\uFFFCSleep");
    expect(types).toEqual(["paragraph", "bullet_list", "list_item", "list_item"]);
    expect(blocks[2]).toMatchObject({ attributes: { markerType: "checkbox", isChecked: true } });
    const listed = read("<ul><li><div><en-todo/>Call</div></li></ul>", "evernote");
    expect(listed.types).toEqual(["bullet_list", "list_item"]);
  });

  it("have tasks that only line breaks divide", () => {
    const { text, types } = read(
      "<div>To do:<br/> <en-todo/>Call<br/><br/><en-todo/>Sleep</div>",
      "evernote",
    );
    expect(text).toBe("\uFFFC\uFFFCTo do:\uFFFC\uFFFCCall\uFFFCSleep");
    expect(types).toEqual(["paragraph", "paragraph", "bullet_list", "list_item", "list_item"]);
  });

  it("keep terms apart from what they mean", () => {
    expect(read("<dl><dt>Rye</dt><dd>A grain</dd></dl>", "evernote").text).toBe(
      "\uFFFC\uFFFCRye\uFFFCA grain",
    );
  });

  it("tell of a secret only its hint", () => {
    const { text, blocks } = read('<en-crypt hint="dog" cipher="AES">RU5DMCR2</en-crypt>', "evernote");
    expect(text).toBe("\uFFFC");
    expect(blocks).toMatchObject([{ type: "evernote_crypt", attributes: { hint: "dog" } }]);
  });

  it("cross out and highlight words by their style, too", () => {
    const note = `<div><span style="text-decoration: line-through">old</span>
      <span style="--en-highlight:yellow;">new</span></div>`;
    expect(read(note, "evernote").marked).toEqual(expect.arrayContaining(["delete: old", "highlight: new"]));
  });

  it("have tables with merged cells", () => {
    const { blocks } = read('<table><tr><td colspan="2" rowspan="3">a</td></tr></table>', "evernote");
    expect(blocks.at(-1)).toMatchObject({ type: "table_cell", attributes: { colSpan: 2, rowSpan: 3 } });
  });

  it("have titles that are no markup", () => {
    const title = { processed_data: { blockType: "note" } };
    expect(read("a <b> c", "evernote", title).text).toBe("\uFFFCa <b> c");
  });

  it("show a picture that stands beside mere text", () => {
    const component_entities = [{ component_id: "a", entity_type: "Image", source: "metadata" }];
    expect(read("text", "evernote", { component_entities }).types).toEqual(["paragraph", "media"]);
  });
});
