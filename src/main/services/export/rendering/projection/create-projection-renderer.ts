/*
 * Gives a function that renders trees as Markdown in two steps. Called with a tree, it chooses the
 * template and plans; the function that this returns then writes to an output and tells which
 * template was used and what was noted.
 */
import type { PieceContext } from "../../pieces/piece-context.ts";
import type { DocumentRenderer } from "../write-documents.ts";
import { createDefaultProjectionRegistry } from "./create-default-projection-registry.ts";
import { createMarkdownProjectionContext, type ProjectionSource } from "./markdown-projection-context.ts";
import { planMarkdownProjection } from "./plan-markdown-projection.ts";
import { renderMarkdownProjectionTree } from "./render-markdown-projection-tree.ts";

/** Writes trees as Markdown in the shape of what each one is: a transcript, a text or an outline. */
export function createProjectionRenderer(context: PieceContext, source: ProjectionSource): DocumentRenderer {
  // Context and registry are made once and serve every tree that this renderer gets.
  const projection = createMarkdownProjectionContext(context, source);
  const registry = createDefaultProjectionRegistry();
  return (tree) => {
    // Planned before there is an output, so a failure here leaves nothing half written.
    const plan = planMarkdownProjection(tree, projection, registry);
    return (output) => {
      const notes = renderMarkdownProjectionTree(plan, output, { includeFrontmatter: true });
      return { projection: { templateId: plan.template.id, notes } };
    };
  };
}
