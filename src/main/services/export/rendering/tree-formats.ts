import type { RootRow } from "../working-database/rows.ts";
import { documentFileName } from "./document-file-name.ts";
import type { ExportedTree } from "./exported-tree.ts";
import type { ExportedNote } from "./formats/link-stored-files.ts";
import { renderEnex } from "./formats/render-enex.ts";
import { renderHtml } from "./formats/render-html.ts";
import { renderMarkdown } from "./formats/render-markdown.ts";
import { renderRoamJson } from "./formats/render-roam-json.ts";
import { generateNotePath } from "./generate-note-path.ts";
import type { TextOutput } from "./text-file.ts";

interface TreeFormat {
  readonly nameOf: (root: RootRow, position: number) => string;
  /** Documents carry files within them. */
  readonly attachesFiles?: boolean;
  readonly render: (tree: ExportedTree, output: TextOutput, note: ExportedNote) => void;
}

const nameWith = (extension: string) => (root: RootRow, position: number) =>
  documentFileName(root, position, extension);

/** Formats with a file for each root, without templates. */
export const TREE_FORMATS: Readonly<Record<string, TreeFormat>> = {
  markdown: { nameOf: generateNotePath, render: renderMarkdown },
  html: { nameOf: nameWith(".html"), render: renderHtml },
  enex: { nameOf: nameWith(".enex"), render: renderEnex, attachesFiles: true },
  "roam-json": { nameOf: nameWith(".json"), render: renderRoamJson },
};
