import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import {
  dropCap,
  item,
  PIXEL,
  paragraph,
  picture,
  relationships,
  run,
  table,
  writeDocx,
} from "../testing/write-docx.ts";
import { parseWordDocument } from "./build-word-ast.ts";
import type { WordBodyNode, WordParagraphNode } from "./word-document-ast.ts";

async function read(body: string, parts: Readonly<Record<string, string | Uint8Array>> = {}) {
  const path = await writeDocx(join(tempFolder(), "a.docx"), body, parts);
  const { ast } = await parseWordDocument(path);
  return ast;
}

/** Each block of text with its path. */
const textsIn = (body: readonly WordBodyNode[]) =>
  body.map((node) => `${node.path} ${"text" in node ? node.text : node.name}`);

const asParagraph = (node: WordBodyNode | undefined) => node as WordParagraphNode;

const NUMBERING = `<w:numbering xmlns:w="w">
  <w:abstractNum w:abstractNumId="0">
    <w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/></w:lvl>
    <w:lvl w:ilvl="1"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1.%2"/></w:lvl>
    <w:lvl w:ilvl="2"><w:start w:val="1"/><w:numFmt w:val="lowerLetter"/><w:lvlText w:val="(%3)"/></w:lvl>
  </w:abstractNum>
  <w:abstractNum w:abstractNumId="1">
    <w:lvl w:ilvl="0"><w:numFmt w:val="bullet"/><w:lvlText w:val="•"/></w:lvl>
  </w:abstractNum>
  <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>
  <w:num w:numId="2"><w:abstractNumId w:val="1"/></w:num>
  <w:num w:numId="3"><w:abstractNumId w:val="0"/>
    <w:lvlOverride w:ilvl="0"><w:startOverride w:val="5"/></w:lvlOverride>
  </w:num>
</w:numbering>`;

const wrap = (name: string, content: string) => `<w:${name}>${content}</w:${name}>`;
const control = (content: string) => wrap("sdt", `<w:sdtPr/>${wrap("sdtContent", content)}`);
const textBox = (text: string) => wrap("txbxContent", paragraph(text));
const field = (type: string, data = "") =>
  `<w:r><w:fldChar w:fldCharType="${type}">${data}</w:fldChar></w:r>`;
const form = (data: string, result = "") =>
  field("begin", wrap("ffData", data)) + wrap("r", "<w:instrText>FORM</w:instrText>") + result + field("end");
const CHOICES = '<w:listEntry w:val="one"/><w:listEntry w:val="two"/>';
const sign = (font: string, code: string) => `<w:sym w:font="${font}" w:char="${code}"/>`;
const alternatives = (choice: string, fallback: string) =>
  wrap("AlternateContent", wrap("Choice", choice) + wrap("Fallback", fallback));

describe("a document", () => {
  it.each([
    ["a content control", `${control(run("in"))}`, "It is in it"],
    ["a field", `<w:fldSimple w:instr="DATE">${run("in")}</w:fldSimple>`, "It is in it"],
    ["a smart tag", wrap("smartTag", wrap("customXml", run("in"))), "It is in it"],
    ["text that was moved here", wrap("moveTo", run("in")), "It is in it"],
    ["text that was moved away", wrap("moveFrom", run("in")), "It is  it"],
    ["an inserted link", wrap("ins", wrap("hyperlink", run("in"))), "It is in it"],
    ["deleted text", wrap("del", wrap("r", "<w:delText>in</w:delText>")), "It is in it"],
    [
      "an instruction and its result",
      `${field("begin")}${wrap("r", "<w:instrText>PAGE</w:instrText>")}${field("separate")}${run("in")}${field("end")}`,
      "It is in it",
    ],
    [
      "a formula",
      wrap("oMath", wrap("f", `${wrap("num", "<w:t>a</w:t>")}${wrap("den", "<w:t>b</w:t>")}`)),
      "It is a/b it",
    ],
    [
      "signs that are no letters",
      wrap("r", '<w:t>a</w:t><w:tab/><w:noBreakHyphen/><w:br/><w:sym w:char="F0FC"/>'),
      "It is a\t\u2011\n✓ it",
    ],
    [
      "signs of several fonts",
      wrap("r", `${sign("Symbol", "F0A3")}${sign("Wingdings", "F0FE")}${sign("Wingdings 2", "F052")}`) +
        wrap("r", `${sign("Wingdings", "004A")}${sign("MS Gothic", "2612")}${sign("Own", "F041")}`) +
        run("\uF0B0\uF020", '<w:rFonts w:ascii="Symbol"/>'),
      "It is ≤☑☑☺☒\uFFFD°  it",
    ],
    [
      "an emoji in two forms",
      wrap("r", alternatives('<w16se:symEx w16se:char="1F60A"/>', "<w:t>😊</w:t>")),
      "It is 😊 it",
    ],
    ["an emoji in the newer form", wrap("r", '<w16se:symEx w16se:char="1F60A"/>'), "It is 😊 it"],
    [
      "a page break",
      wrap("r", '<w:br w:type="page"/><w:t>in</w:t><w:br w:type="column"/>'),
      "It is \nin\n it",
    ],
    [
      "boxes to tick",
      form("<w:checkBox><w:default w:val='0'/><w:checked/></w:checkBox>") +
        form("<w:checkBox><w:default w:val='1'/></w:checkBox>") +
        form("<w:checkBox><w:default w:val='1'/><w:checked w:val='0'/></w:checkBox>"),
      "It is ☒☒☐ it",
    ],
    [
      "lists to choose from",
      form(`<w:ddList><w:result w:val="1"/>${CHOICES}</w:ddList>`) +
        form(`<w:ddList>${CHOICES}</w:ddList>`) +
        form(`<w:ddList>${CHOICES}</w:ddList>`, field("separate") + run("three")),
      "It is twoonethree it",
    ],
  ])("keeps the words of %s in the middle of a sentence", async (_, inline, text) => {
    const { body } = await read(paragraph(`${run("It is ")}${inline}${run(" it")}`));
    expect(asParagraph(body[0]).text).toBe(text);
  });

  it("keeps what stands in controls, in boxes that are there twice, and in tables within tables", async () => {
    const drawing = alternatives(textBox("Box"), textBox("Box"));
    const inner = `<w:tbl><w:tr><w:tc>${table(["Deep"])}${paragraph("Cell")}</w:tc></w:tr></w:tbl>`;
    const { body } = await read(
      `${paragraph("One")}${control(paragraph("Two") + table(["Three"]))}${paragraph(run("Four") + wrap("r", drawing))}${inner}`,
    );
    expect(textsIn(body)).toEqual([
      "body.0 One",
      "body.1.0 Two",
      "body.1.1 Three",
      "body.2 Four",
      "body.2.box0.0 Box",
      "body.3 Deep\nCell",
    ]);
  });

  it("reads web pages that stand for a piece of it, and tells of pieces that are something else", async () => {
    const page = "<h1>Lease</h1><p>The <s>old</s> rent is <a href='https://a.example'>900 €</a>.</p>";
    const saved = [
      "MIME-Version: 1.0",
      'Content-Type: multipart/related; boundary="x"',
      "",
      "--x",
      'Content-Type: text/html; charset="utf-8"',
      "Content-Transfer-Encoding: quoted-printable",
      "",
      "<p>Caf=C3=A9</p>",
      "--x--",
    ].join("\r\n");
    const piece = (id: string) => `<w:altChunk r:id="${id}"/>`;
    const cell = `<w:tbl><w:tr><w:tc>${piece("r2")}</w:tc></w:tr></w:tbl>`;
    const { body, hasUnknownPart } = await read(
      [paragraph("One"), piece("r1"), paragraph("Two"), cell, piece("r3")].join(""),
      {
        "[Content_Types].xml":
          '<Types><Default Extension="dat" ContentType="application/xhtml+xml"/><Default Extension="mht" ContentType="message/rfc822"/></Types>',
        "word/_rels/document.xml.rels": relationships({
          r1: ["aFChunk", "a.dat"],
          r2: ["aFChunk", "/word/b.mht"],
          r3: ["aFChunk", "c.rtf"],
        }),
        "word/a.dat": page,
        "word/b.mht": saved,
        "word/c.rtf": "{\\rtf1}",
      },
    );
    expect(textsIn(body)).toEqual([
      "body.0 One",
      "body.1.0 # Lease",
      "body.1.1 The ~~old~~ rent is [900 €](https://a.example).",
      "body.2 Two",
      "body.3 Café",
      "body.4 altChunk",
    ]);
    expect(body).toMatchObject([
      {},
      { index: 1, headingLevel: 1, isMarkdown: true },
      { index: 2 },
      { index: 3 },
      {},
      {},
    ]);
    expect(hasUnknownPart).toBe(true);
  });

  it("counts its lists as Word shows them", async () => {
    const { body } = await read(
      [
        item("a", 1),
        item("b", 1, 1),
        item("c", 1, 1),
        item("d", 1, 2),
        paragraph("Between"),
        item("e", 1),
        table(["x"]),
        item("f", 1, 1),
        item("g", 2),
        item("h", 3),
        item("i", 3),
        item("j", 0),
      ].join(""),
      { "word/numbering.xml": NUMBERING },
    );
    const labels = body.flatMap((node) => (node.type === "wordParagraph" ? (node.list?.label ?? "-") : []));
    expect(labels).toEqual(["1.", "1.1", "1.2", "(a)", "-", "2.", "2.1", "-", "5.", "6.", "-"]);
  });

  it("takes headings and numbers from the styles, whatever their language", async () => {
    const styles = `<w:styles xmlns:w="w">
      <w:style w:styleId="berschrift2"><w:name w:val="heading 2"/></w:style>
      <w:style w:styleId="Liste"><w:name w:val="List Number"/><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style>
    </w:styles>`;
    const { body } = await read(
      `${paragraph("A", '<w:pStyle w:val="berschrift2"/>')}${paragraph("B", '<w:pStyle w:val="Liste"/>')}`,
      { "word/styles.xml": styles, "word/numbering.xml": NUMBERING },
    );
    expect(body).toMatchObject([{ headingLevel: 2 }, { list: { label: "1." } }]);
  });

  it("shows where its notes belong, and what they say", async () => {
    const reference = (name: string, id: number) => wrap("r", `<w:${name} w:id="${id}"/>`);
    const comment = `<w:comment w:id="7" w:author="Ann Lee" w:initials="AL">${paragraph("Sure?")}</w:comment>`;
    const { body, notes } = await read(
      paragraph(`${run("So")}${reference("footnoteReference", 3)}${reference("commentReference", 7)}`),
      {
        "word/footnotes.xml": `<w:footnotes xmlns:w="w"><w:footnote w:id="3">${paragraph(" See")}</w:footnote></w:footnotes>`,
        "word/comments.xml": `<w:comments xmlns:w="w">${comment}</w:comments>`,
      },
    );
    expect(asParagraph(body[0])).toMatchObject({ text: "So", isEmpty: false });
    expect(notes).toMatchObject([
      { kind: "footnote", label: "1", text: "See" },
      { kind: "comment", label: "AL1", author: "Ann Lee", text: "Sure?" },
    ]);
  });

  it("knows where links lead, those in fields and on pictures included", async () => {
    const instruction = wrap("r", '<w:instrText>HYPERLINK "https://b.example" \\l "end"</w:instrText>');
    const link = (target: string) => `<w:hyperlink ${target}>${run("a")}</w:hyperlink>`;
    const { body } = await read(
      paragraph(
        link('r:id="r1"') +
          link('r:id="r1" w:anchor="inbox/12"') +
          link('r:id="r2" w:anchor="inbox/12"') +
          link('w:anchor="x"') +
          `${field("begin")}${instruction}${field("separate")}${run("c")}${field("end")}${run("d")}` +
          `${picture("p", "r2")}${picture("p", "r3")}${picture("p")}`,
      ),
      {
        "word/_rels/document.xml.rels": relationships({
          r1: ["hyperlink", "https://a.example/"],
          r2: ["hyperlink", "https://a.example/#top"],
          r3: ["hyperlink", "#x"],
          p: ["image", "media/a.gif"],
        }),
        "word/media/a.gif": PIXEL,
      },
    );
    expect(asParagraph(body[0]).runs.map(({ formatting }) => formatting.url)).toEqual([
      "https://a.example/",
      "https://a.example/#inbox/12",
      "https://a.example/#top",
      "#x",
      "https://b.example#end",
      "",
      "https://a.example/#top",
      "#x",
      "",
    ]);
  });

  it("keeps a drop cap with its word, and all behind it in its place", async () => {
    const cell = `<w:tbl><w:tr><w:tc>${dropCap("C")}${paragraph("ell")}</w:tc></w:tr></w:tbl>`;
    const { body } = await read(
      `${dropCap("O")}${paragraph("nce", '<w:pStyle w:val="Text"/>')}${paragraph("upon")}${cell}${dropCap("Z")}`,
    );
    expect(textsIn(body)).toEqual(["body.1 Once", "body.2 upon", "body.3 Cell", "body.4 Z"]);
    expect(body).toMatchObject([{ index: 1, styleId: "Text" }, { index: 2 }, { index: 0 }, { index: 3 }]);
  });

  it("tells who wrote it and when, wherever it is read", async () => {
    const core = "<core><creator/><created>2024-03-01T09:30:00</created><modified>soon</modified></core>";
    const { metadata } = await read("", {
      "docProps/core.xml": core,
      "docProps/app.xml": "<a><Words>9 or so</Words></a>",
    });
    expect(metadata).toEqual({ author: "", created: new Date("2024-03-01T09:30:00Z"), wordCount: 9 });
  });

  it("doesn't take what the template of a program says for its own", async () => {
    const time = "2013-12-23T23:15:00Z";
    const core = (modified: string) => ({
      "docProps/core.xml": `<core><title>Rent</title><creator>python-docx</creator><created>${time}</created><modified>${modified}</modified></core>`,
    });
    expect((await read("", core(time))).metadata).toEqual({ title: "Rent" });
    const { metadata } = await read("", core("2025-06-01T08:00:00Z"));
    expect(metadata).toEqual({ title: "Rent", modified: new Date("2025-06-01T08:00:00Z") });
  });

  it("is refused without a body, or when it is nested without end", async () => {
    const document = (content: string) => ({
      "word/document.xml": `<w:document xmlns:w="w">${content}</w:document>`,
    });
    await expect(read("", document(""))).rejects.toThrow("Invalid DOCX document.xml: missing w:body");
    const deep = "<w:sdt>".repeat(100_000) + "</w:sdt>".repeat(100_000);
    await expect(read(deep)).rejects.toThrow("nested too deeply");
  });
});
