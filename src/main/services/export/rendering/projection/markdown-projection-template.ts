import type { ExportedTree } from "../exported-tree.ts";
import type { MarkdownProjectionContext } from "./markdown-projection-context.ts";
import type { MarkdownWriter } from "./markdown-writer.ts";
import type { ProjectionRootMetadata } from "./projection-metadata.ts";

export interface ProjectionTemplateInput {
  readonly root: ExportedTree["root"];
  readonly rootMetadata: ProjectionRootMetadata;
  readonly context: MarkdownProjectionContext;
}

export interface ProjectionRenderInput extends ProjectionTemplateInput {
  readonly tree: ExportedTree;
  readonly title: string;
}

/** The way in which documents of one kind are written. */
export interface MarkdownProjectionTemplate {
  readonly id: string;
  readonly label: string;
  /** Higher ones are tried first. */
  readonly priority: number;
  matches(input: ProjectionTemplateInput): boolean;
  /** The title and what the tree holds. */
  render(input: ProjectionRenderInput, document: MarkdownWriter): void;
}
