/*
 * Checks what `EnmlParser` makes of a body and what it reports about the way there: outcome,
 * recovery tier, errors and warnings. The cases go from well-formed bodies, through forbidden and
 * broken markup whose text must survive, to bodies that say nothing. Each call of `parse` uses a
 * new parser, so no case depends on another.
 */
import { describe, expect, it } from "vitest";
import { EnmlParser } from "./enml-parser.ts";

const parse = (body: string) => new EnmlParser().parse(body);
const text = (value: string) => ({ type: "enmlText", value });
/**
 * Has no `attributes` field, just like a parsed element without any.
 */
const element = (name: string, ...children: readonly object[]) => ({ type: "enmlElement", name, children });

describe("the body of a note", () => {
  it("becomes a tree, with the elements that only notes have", () => {
    // Several values are off on purpose: a tag in upper case with a line break in it, a direction
    // "up", an alignment "middle", and a cipher and a length that don't exist. Each is dropped or
    // gets a default, and the outcome still counts as clean.
    const { tree, outcome, recoveryTier, errors } = parse(`<?xml version="1.0"?>
      <!DOCTYPE en-note SYSTEM "http://xml.evernote.com/pub/enml2.dtd"><en-note bgcolor="red" dir="up"><DIV
      >a<b>c</b></DIV><en-media hash="h" type="image/png" width="100px" align="middle"/><en-todo checked="TRUE"/><!--x-->
      <en-crypt cipher="rc2" length="abc" hint="dog"> RU5D </en-crypt></en-note>`);
    expect({ outcome, recoveryTier, errors }).toEqual({
      outcome: "clean",
      recoveryTier: "strict",
      errors: [],
    });
    expect(tree.attributes).toEqual({ bgcolor: "red" });
    // Line breaks between the elements may be text nodes, so these are filtered out. The blanks
    // around the encrypted text must be gone.
    expect(tree.children.filter(({ type }) => type !== "enmlText")).toEqual([
      element("div", text("a"), element("b", text("c"))),
      { type: "enMedia", attributes: { hash: "h", type: "image/png", width: 100 } },
      { type: "enTodo", checked: false },
      { type: "enmlComment", value: "x" },
      { type: "enCrypt", value: "RU5D", cipher: "AES", length: 128, hint: "dog" },
    ]);
  });

  it("may name characters as HTML does", () => {
    // The name for a no-break space works in upper case too, but case does tell the two umlauts
    // apart. An unknown name stays as text. The count of 2 is for the no-break spaces; the umlauts
    // aren't in it.
    const result = parse("<en-note>a&nbsp;b&NBSP;&Auml;&auml;&foo;&#169;</en-note>");
    expect(result).toMatchObject({ outcome: "recovered", recoveryTier: "strict", normalizedEntityCount: 2 });
    expect(result.tree.children).toEqual([text("a\u00A0b\u00A0Ää&foo;©")]);
    expect(result.warnings).toMatchObject([{ context: { replacementsByEntity: { nbsp: 2 } } }]);
  });

  it("loses what notes must not have, and tells so", () => {
    const { tree, warnings } = parse(
      `<en-note><div class="a" onClick="b" id="c"/><div id="en-x"/><form>text</form><video/></en-note>`,
    );
    // An id that begins with "en-" stays, whereas "c" is removed with a warning.
    const kept = { ...element("div"), attributes: { id: "en-x" } };
    // The form goes but its text stays, while an unknown element such as `video` is kept and
    // reported.
    expect(tree.children).toEqual([element("div"), kept, text("text"), element("video")]);
    expect(warnings.map(({ message }) => message)).toEqual([
      "class attribute removed from <div>",
      "Event handler onClick removed from <div>",
      "id attribute removed from <div>",
      "Unknown ENML element: video",
    ]);
  });

  // The last row nests 50,000 divs, too deep for a walk that calls itself for each level, so the
  // parser has to cope with depth.
  it.each([
    ["<en-note><div>a < b & c<br>d</div><div>e</div></en-note>", ["a < b & c", "d", "e"]],
    ["<en-note>a<div>b", ["a", "b"]],
    ["<en-note><![CDATA[a<b]]></en-note>", ["a<b"]],
    [`<en-note>${"<div>".repeat(50_000)}deep${"</div>".repeat(50_000)}</en-note>`, ["deep"]],
  ])("keeps the text of %.60s", (body, texts) => {
    const { tree, errors, recoveryTier } = parse(body);
    // Collects the text nodes in reading order, whatever elements the recovery put around them.
    const found = [...JSON.stringify(tree).matchAll(/"value":"([^"]*)"/g)].map(([, value]) => value);
    expect(found).toEqual(texts);
    // Not each row needs to report an error, but one that is reported must name the tier that
    // saved the text.
    for (const error of errors)
      expect(error).toMatchObject({ recovered: true, recoveryAction: recoveryTier });
  });

  it("is plain text when nothing else can be read, with its pictures", () => {
    // There is no `en-note` around this. The paragraphs become divs, the picture moves behind the
    // text, and a blank is left where its tag stood, hence " c".
    const result = parse(`<div>a &amp; b</div><en-media type="image/png" hash="h"/><p>c</p>`);
    expect(result).toMatchObject({ outcome: "degraded", recoveryTier: "plainTextFallback" });
    expect(result.tree.children).toEqual([
      element("div", text("a & b")),
      element("div", text(" c")),
      { type: "enMedia", attributes: { hash: "h", type: "image/png" } },
    ]);
  });

  // The last row holds only a line break and a no-break space. That is no text worth keeping, so
  // its tree is empty as well, but the unclosed tag makes the outcome degraded.
  it.each([
    ["", "clean"],
    ['\n<?xml version="1.0"?>\n<!DOCTYPE en-note SYSTEM "enml2.dtd">\n', "clean"],
    ["<en-note/>", "clean"],
    ["<en-note><div><br></div>&#160;</en-note>", "degraded"],
  ])("is empty when it says nothing: %j", (body, outcome) => {
    expect(parse(body)).toMatchObject({ outcome, tree: { children: [] } });
  });

  // "Hello" stands inside the broken tag, where it can't be told from an attribute. A notice takes
  // its place, so that the loss shows and the note doesn't pass for an empty one.
  it("says so when a broken tag may have held text", () => {
    expect(parse("<en-note><div Hello<br></en-note>").tree.children).toEqual([
      element("div", text("[Malformed ENML content]")),
    ]);
  });
});
