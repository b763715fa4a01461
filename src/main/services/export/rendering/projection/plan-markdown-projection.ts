import { documentTitle } from "../document-title.ts";
import type { ExportedTree } from "../exported-tree.ts";
import type { MarkdownProjectionContext } from "./markdown-projection-context.ts";
import type { MarkdownProjectionRegistry } from "./markdown-projection-registry.ts";
import type { MarkdownProjectionTemplate, ProjectionRenderInput } from "./markdown-projection-template.ts";
import { parseProjectionMetadata } from "./projection-metadata.ts";

export interface PlannedProjection extends ProjectionRenderInput {
  readonly template: MarkdownProjectionTemplate;
}

/** Decides by its root how a tree is written. */
export function planMarkdownProjection(
  tree: ExportedTree,
  context: MarkdownProjectionContext,
  registry: MarkdownProjectionRegistry,
): PlannedProjection {
  const { root } = tree;
  const rootMetadata = parseProjectionMetadata(root.metadata);
  const template = registry.resolve({ root, rootMetadata, context });
  return { tree, root, rootMetadata, context, template, title: documentTitle(root, rootMetadata) };
}
