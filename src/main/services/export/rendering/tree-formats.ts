import type { ExportedTree } from "./exported-tree.ts";
import { renderEnex } from "./formats/render-enex.ts";
import { renderHtml } from "./formats/render-html.ts";
import { renderMarkdown } from "./formats/render-markdown.ts";
import { renderRoamJson } from "./formats/render-roam-json.ts";
import type { LinkTargets } from "./links/link-targets.ts";
import type { TextOutput } from "./text-file.ts";

interface TreeFormat {
  readonly extension: string;
  /** Documents carry files within them. */
  readonly attachesFiles?: boolean;
  readonly render: (tree: ExportedTree, output: TextOutput, targets: LinkTargets) => void;
}

/** Formats with a file for each root, without templates. */
export const TREE_FORMATS: Readonly<Record<string, TreeFormat>> = {
  markdown: { extension: ".md", render: renderMarkdown },
  html: { extension: ".html", render: renderHtml },
  enex: { extension: ".enex", render: renderEnex, attachesFiles: true },
  "roam-json": { extension: ".json", render: renderRoamJson },
};
