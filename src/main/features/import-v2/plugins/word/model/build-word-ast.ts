import { readWordPackage } from "../package/read-word-package.ts";
import type { WordPackage, WordRelationship } from "../package/word-package.ts";
import { readXmlElements, scanXml } from "../xml/read-xml-elements.ts";
import { textOf } from "../xml/xml-element.ts";
import { NoteRegister } from "./note-register.ts";
import { ListCounter, parseNumbering } from "./numbering.ts";
import type { ParagraphSurroundings } from "./paragraph-reader.ts";
import { BodyReader, readParagraphs } from "./read-blocks.ts";
import { parseStyles } from "./styles.ts";
import type {
  WordDocumentAst,
  WordMetadata,
  WordNoteKind,
  WordNoteNode,
  WordPackageSummary,
  WordParagraphNode,
} from "./word-document-ast.ts";

export async function parseWordDocument(
  source: string | Buffer,
): Promise<{ readonly wordPackage: WordPackage; readonly ast: WordDocumentAst }> {
  const wordPackage = await readWordPackage(source);
  return { wordPackage, ast: buildWordAst(wordPackage) };
}

export function buildWordAst(wordPackage: WordPackage): WordDocumentAst {
  const { filePath, documentXml, stylesXml, numberingXml, relationships, media, pieces } = wordPackage;
  const styles = parseStyles(stylesXml);
  const notes = new NoteRegister({
    footnote: wordPackage.footnotesXml,
    endnote: wordPackage.endnotesXml,
    comment: wordPackage.commentsXml,
  });
  const surroundings: ParagraphSurroundings = {
    relationships: byId(relationships.document),
    media: new Map(media.map((part) => [part.path, part])),
    styles,
    notes,
    lists: new ListCounter(parseNumbering(numberingXml)),
    pieces,
  };
  const body = readBody(documentXml, surroundings);
  return {
    type: "wordDocument",
    version: 1,
    filePath,
    metadata: parseMetadata(wordPackage),
    styles,
    body,
    notes: readNotes(wordPackage, surroundings),
    hasUnknownPart: [...pieces.values()].includes(undefined),
    diagnostics: [
      ...wordPackage.diagnostics,
      ...body.flatMap((node) => (node.type === "wordUnsupported" ? node.diagnostics : [])),
    ],
    packageSummary: summarizePackage(wordPackage),
  };
}

function readBody(xml: string, surroundings: ParagraphSurroundings): WordDocumentAst["body"] {
  const reader = new BodyReader(surroundings);
  let position = 0;
  let hasBody = false;
  scanXml(
    xml,
    (name, parent) => {
      hasBody ||= name === "body";
      return parent === "body";
    },
    (element) => {
      reader.read(element, `body.${position}`);
      position += 1;
    },
  );
  reader.end();
  if (!hasBody) throw new Error("Invalid DOCX document.xml: missing w:body");
  return reader.nodes;
}

/** Each part counts what it refers to by itself. */
function readNotes({ relationships }: WordPackage, surroundings: ParagraphSurroundings): WordNoteNode[] {
  const surroundingsOf: Readonly<Record<WordNoteKind, ParagraphSurroundings>> = {
    footnote: { ...surroundings, relationships: byId(relationships.footnotes) },
    endnote: { ...surroundings, relationships: byId(relationships.endnotes) },
    comment: { ...surroundings, relationships: byId(relationships.comments) },
  };
  const notes: WordNoteNode[] = [];
  for (const { kind, path, label, element } of surroundings.notes.notes) {
    const paragraphs = readParagraphs(element, path, surroundingsOf[kind]).map(withoutIndent);
    const { author } = element.attributes;
    const text = paragraphs
      .map((paragraph) => paragraph.text)
      .join("\n")
      .trim();
    notes.push({
      type: "wordNote",
      id: path,
      path,
      kind,
      label,
      ...(author && { author }),
      paragraphs,
      text,
    });
  }
  return notes;
}

/** A space divides the text of a note from its number, which stands elsewhere here. */
function withoutIndent(paragraph: WordParagraphNode): WordParagraphNode {
  const [first, ...others] = paragraph.runs;
  if (first?.type !== "text" || !/^\s/.test(first.text)) return paragraph;
  const text = first.text.trimStart();
  return {
    ...paragraph,
    text: paragraph.text.trimStart(),
    runs: text ? [{ ...first, text }, ...others] : others,
  };
}

/** Many programs write files with one library, and leave what its template says. */
const FACTS_OF_TEMPLATE: Readonly<Record<string, string>> = {
  creator: "python-docx",
  created: "2013-12-23T23:15:00Z",
  modified: "2013-12-23T23:15:00Z",
};

function parseMetadata({ coreXml, appXml }: WordPackage): WordMetadata {
  const facts = new Map<string, string>();
  const names = ["title", "creator", "lastModifiedBy", "created", "modified", "Words"];
  for (const element of [...readXmlElements(coreXml, names), ...readXmlElements(appXml, names)]) {
    const fact = textOf(element);
    if (!facts.has(element.name) && fact !== FACTS_OF_TEMPLATE[element.name]) facts.set(element.name, fact);
  }
  const title = facts.get("title");
  const creator = facts.get("creator");
  const author = creator || (facts.get("lastModifiedBy") ?? creator);
  const created = toInstant(facts.get("created"));
  const modified = toInstant(facts.get("modified"));
  const wordCount = Number.parseInt(facts.get("Words") ?? "", 10);
  return {
    ...(title !== undefined && { title }),
    ...(author !== undefined && { author }),
    ...(created && { created }),
    ...(modified && { modified }),
    ...(Number.isInteger(wordCount) && { wordCount }),
  };
}

/** A time without a zone is in UTC: else every block would change when its owner travels. */
function toInstant(text = ""): Date | undefined {
  const date = new Date(text.trim().replace(/T[\d:.]+$/, "$&Z"));
  return Number.isFinite(date.getTime()) ? date : undefined;
}

function summarizePackage(wordPackage: WordPackage): WordPackageSummary {
  const { parts, media, headers, footers } = wordPackage;
  return {
    partCount: parts.size,
    mediaCount: media.length,
    hasStyles: wordPackage.stylesXml !== undefined,
    hasNumbering: wordPackage.numberingXml !== undefined,
    hasComments: wordPackage.commentsXml !== undefined,
    hasFootnotes: wordPackage.footnotesXml !== undefined,
    hasEndnotes: wordPackage.endnotesXml !== undefined,
    headerCount: headers.size,
    footerCount: footers.size,
  };
}

const byId = (relationships: readonly WordRelationship[]) =>
  new Map(relationships.map((relationship) => [relationship.id, relationship]));
