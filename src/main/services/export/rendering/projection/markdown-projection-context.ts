import type { ExportOptions, ProjectionLayout } from "../../../../../../shared/exports/export-options.ts";
import type { PieceContext } from "../../pieces/piece-context.ts";
import { type BlockRenderer, createBlockRenderer } from "./render-block-markdown.ts";

/** Which layout and details Markdown documents get, with all defaults filled in. */
export interface MarkdownProjectionOptions {
  readonly profile: string;
  readonly artifactLayout: ProjectionLayout;
  readonly frontmatter: {
    /** "none", or "standard" and "full" for everything; else nothing of the export and the datastore. */
    readonly mode: string;
    /** "none", or "full" for all that the vault knows of the root. */
    readonly sourceMetadata: string;
  };
  readonly templateHints: {
    readonly forceTemplateId?: string | undefined;
    readonly preferredTemplateIds: readonly string[];
  };
  readonly includeLossinessReport: boolean;
}

/** What all documents of an export say of it. */
export interface ProjectionSource {
  readonly sourceFormat: string;
  readonly exportedAt: string;
}

export interface MarkdownProjectionContext extends ProjectionSource {
  readonly options: MarkdownProjectionOptions;
  readonly datastoreId: string;
  readonly datastoreName: string;
  readonly exportId: string;
  readonly selectionType: string;
  readonly renderBlock: BlockRenderer;
}

export function createMarkdownProjectionContext(
  { input, exportId, tempDb }: PieceContext,
  source: ProjectionSource,
): MarkdownProjectionContext {
  return {
    options: normalizeProjectionOptions(input.options),
    ...source,
    datastoreId: input.datastoreId,
    datastoreName: input.datastoreName,
    exportId,
    selectionType: input.selection?.type ?? "datastore",
    renderBlock: createBlockRenderer(tempDb, source.sourceFormat, input.datastoreId),
  };
}

function normalizeProjectionOptions(options: ExportOptions): MarkdownProjectionOptions {
  const { profile, artifactLayout, frontmatter, templateHints, includeLossinessReport } =
    options.markdownProjection ?? {};
  const { mode = "standard", sourceMetadata = "standard" } = frontmatter ?? {};
  const { forceTemplateId, preferredTemplateIds = [] } = templateHints ?? {};
  return {
    profile: profile ?? "standard",
    artifactLayout: artifactLayout ?? "per-root",
    frontmatter:
      options.includeMetadata === false ? { mode: "none", sourceMetadata: "none" } : { mode, sourceMetadata },
    templateHints: { forceTemplateId, preferredTemplateIds },
    includeLossinessReport: includeLossinessReport ?? false,
  };
}
