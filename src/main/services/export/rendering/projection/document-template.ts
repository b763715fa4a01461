import {
  escapeLineStarts,
  escapeMarkdownText,
  toMarkdownTarget,
  writeMarkdownHeading,
} from "../../transform/escape-markdown.ts";
import type { DocumentRow } from "../../working-database/rows.ts";
import { textOf } from "../exported-tree.ts";
import { headingLevelOf } from "../heading-level-of.ts";
import { keepTablesWhole } from "../keep-tables-whole.ts";
import { isHeading, leaveOutTitle } from "../leave-out-title.ts";
import { linkLeftFiles } from "../links/link-left-files.ts";
import { nameThoughts } from "../name-thoughts.ts";
import { nameTurns } from "../name-turns.ts";
import { cutAtLinks, writeDetails } from "../write-details.ts";
import { writeEnvelopes } from "../write-envelopes.ts";
import type { MarkdownProjectionTemplate, ProjectionRenderInput } from "./markdown-projection-template.ts";
import type { MarkdownWriter } from "./markdown-writer.ts";
import { OutlineWriter } from "./outline-writer.ts";

const BASE_DEPTH = 1;
const SECTION_LEVEL = 2;

/** A text with its headings. */
export const DOCUMENT_TEMPLATE: MarkdownProjectionTemplate = {
  id: "document",
  label: "Documents",
  priority: 50,
  matches: ({ rootMetadata: { shape, entityType, blockType } }) =>
    shape[0] === "document" || (shape.length === 0 && [entityType, blockType].includes("document")),
  render: (input, document) => renderText(input, document, isHeading),
};

/** Whatever there is, as an outline. */
export const FALLBACK_TEMPLATE: MarkdownProjectionTemplate = {
  id: "fallback",
  label: "Other content",
  priority: -100,
  matches: () => true,
  render(input, document) {
    const message = "No shape-specific Markdown template matched this root block.";
    document.note("FALLBACK_TEMPLATE_USED", message, input.root._id);
    renderText(input, document, () => false);
  },
};

function renderText(
  { tree, rootMetadata, title }: ProjectionRenderInput,
  document: MarkdownWriter,
  isSection: (row: DocumentRow) => boolean,
): void {
  document.write(writeMarkdownHeading(1, title));
  const body = new OutlineWriter(document, BASE_DEPTH, rootMetadata.shape[0] === "outline");
  const rows = writeDetails(writeEnvelopes(keepTablesWhole(nameThoughts(tree.rows)), writeLines), writeLines);
  const forms = {
    toHeading: (line: string) => `**${escapeMarkdownText(line)}**`,
    toText: escapeMarkdownText,
  };
  const turns = nameTurns({ ...tree, rows }, forms);
  const texts = leaveOutTitle(turns, title, { written: escapeMarkdownText(title) });
  for (const row of linkLeftFiles(texts, tree.files)) {
    if (row.depth === 0) writeRootText(row, document);
    else {
      const level = isSection(row) ? SECTION_LEVEL : headingLevelOf(row);
      const heading = level > 0 ? headingOf(row) : "";
      if (level === 0) body.add(row);
      else if (heading !== "") body.addLine(`${"#".repeat(level)} ${heading}`);
    }
  }
  body.end();
}

const writeLines = (lines: readonly string[]): string =>
  lines
    .map((line) => {
      const pieces = cutAtLinks(line).map(({ text, address }) => {
        if (!address) return escapeMarkdownText(text);
        return text === address
          ? `<${address}>`
          : `[${escapeMarkdownText(text)}](${toMarkdownTarget(address)})`;
      });
      return escapeLineStarts(pieces.join(""));
    })
    .join("  \n")
    .replaceAll("  \n  \n", "\n\n");

function writeRootText(root: DocumentRow, document: MarkdownWriter): void {
  const text = textOf(root).trim();
  if (text === "") return;
  document.gap();
  document.write(text);
}

function headingOf(row: DocumentRow): string {
  return textOf(row)
    .trim()
    .replace(/^#{1,6}\s+/, "")
    .replace(/\s*\n\s*/g, " ");
}
