import { breakXmlLines, escapeXmlText } from "../../transform/escape-xml.ts";
import type { DocumentRow } from "../../working-database/rows.ts";
import { documentTitle } from "../document-title.ts";
import type { ExportedTree } from "../exported-tree.ts";
import { headingLevelOf } from "../heading-level-of.ts";
import { leaveOutTitle } from "../leave-out-title.ts";
import { linkLeftFiles } from "../links/link-left-files.ts";
import { rowsToShow } from "../rows-to-show.ts";
import type { TextOutput } from "../text-file.ts";
import { dateEnmlTasks } from "./date-enml-tasks.ts";
import { describeEnexNote } from "./describe-enex-note.ts";
import { escapeHtml } from "./escape-html.ts";
import { NoteOutline } from "./note-outline.ts";

const XML = '<?xml version="1.0" encoding="UTF-8"?>';
const EXPORT_DOCTYPE = '<!DOCTYPE en-export SYSTEM "http://xml.evernote.com/pub/evernote-export4.dtd">';
const NOTE_DOCTYPE = '<!DOCTYPE en-note SYSTEM "http://xml.evernote.com/pub/enml2.dtd">';

export const END_OF_NOTE = "</note>\n</en-export>";

const BLOCK_ELEMENT = /^<(?:p|div|h[1-6]|blockquote|pre|ul|ol|table|hr|en-)/i;
/** An address that one reads in the text. People leave out what it begins and ends with. */
const READ_ADDRESS = /<a href="(?:https?:\/\/)?([^"]*?)\/?">((?:https?:\/\/)?\1\/?)<\/a>/g;
const FIRST_LINE = /^(?:<p>)?(?:(?!<a |<en-media|<\/p>|\n).)*(?:<\/p>|\n+|(?=<en-media)|$)/;
const PARAGRAPH = /^<p>(.*)<\/p>$/s;
const INNER_BLOCK = /<(?:p|div|h[1-6]|blockquote|pre|ul|ol|table|hr)\b/i;
/** Blocks of such notes hold their part of the note as it was. */
const ENML = /"format":"enml"/;
/** The import marks tasks so; no note app knows these marks. */
const TASK_MARKS = / data-task(?:-group)?="[^"]*"/g;
// No reader of XML takes these, however they are written.
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what has to go
const REFUSED_CHARACTERS = /[\0-\x08\x0B\x0C\x0E-\x1F\uFFFE\uFFFF]/g;

/** One note. What rules have written is markup already. */
export function renderEnex(tree: ExportedTree, output: TextOutput): void {
  const { root, footnotes } = tree;
  const writeMarkup = (markup: string) =>
    output.write(markup.toWellFormed().replace(REFUSED_CHARACTERS, "").replaceAll("]]>", "]]]]><![CDATA[>"));
  const write = (line: string) => writeMarkup(`${line}\n`);
  output.write(`${XML}\n${EXPORT_DOCTYPE}\n<en-export>\n<note>\n`);
  const title = documentTitle(root);
  write(`<title>${escapeHtml(title)}</title>`);
  output.write(`<content><![CDATA[${XML}\n${NOTE_DOCTYPE}\n<en-note>\n`);
  const outline = new NoteOutline(writeMarkup);
  // What Evernote itself wrote stays as it was.
  const toText = (row: DocumentRow) => (isEnml(row) ? "" : toMarkup(row).replace(READ_ADDRESS, "$2"));
  const form = { written: escapeXmlText(title), write: toText, firstLine: FIRST_LINE };
  const rows = leaveOutTitle(rowsToShow(tree), title, form);
  for (const row of linkLeftFiles(rows, tree.files, isEnml)) {
    if (row.depth > 0 || toMarkup(row) !== "") outline.add(row, toElement(row));
  }
  outline.end();
  if (footnotes.length > 0) write("<hr/>");
  for (const { id, content } of footnotes) {
    write(`<p><sup>[^${escapeHtml(id)}]</sup> ${escapeHtml(content)}</p>`);
  }
  output.write("</en-note>\n]]></content>\n");
  for (const line of describeEnexNote(root)) write(line);
  output.write(END_OF_NOTE);
}

const isEnml = ({ depth, metadata }: DocumentRow): boolean =>
  depth > 0 && metadata !== null && ENML.test(metadata);

const toMarkup = ({ transformed_content, content }: DocumentRow): string =>
  transformed_content ?? breakXmlLines(escapeHtml(content));

function toElement(row: DocumentRow): string {
  const { depth, content } = row;
  if (isEnml(row)) return dateEnmlTasks(content, row.metadata).replace(TASK_MARKS, "");
  const text = toMarkup(row);
  if (depth === 0) return `<div>${text}</div>`;
  const level = headingLevelOf(row);
  if (level > 0) return `<h${level}>${text.replace(PARAGRAPH, "$1")}</h${level}>`;
  if (BLOCK_ELEMENT.test(text)) return text;
  // Readers refuse notes with an item outside of a list, or a paragraph in a paragraph.
  if (text.startsWith("<li>")) return `<ul>${text}</ul>`;
  return INNER_BLOCK.test(text) ? `<div>${text}</div>` : `<p>${text}</p>`;
}
