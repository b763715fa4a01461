import { z } from "zod";
import { type CitationMap, CitationSourceSchema } from "../../../vault-query/citations/citation-map.ts";

export interface CitationProjection {
  /** The form in which the model has read the sources. */
  readonly projectionVersion?: string;
  readonly citationMap: CitationMap;
  readonly warnings?: readonly ProjectionWarning[];
}

type ProjectionWarning = z.output<typeof WarningSchema>;

const WarningSchema = z.object({ code: z.string(), message: z.string() });
const MetaSchema = z.object({
  citationMap: z.record(z.string(), CitationSourceSchema).optional().catch(undefined),
  projectionVersion: z.string().optional().catch(undefined),
  warnings: z.array(z.unknown()).catch([]).default([]),
});

/** All sources that these results of tools have shown. Nothing where none has shown any. */
export function mergeCitationProjections(
  results: readonly { readonly privateMeta?: unknown }[],
): CitationProjection | undefined {
  const metas = results.flatMap(({ privateMeta }) => MetaSchema.safeParse(privateMeta).data ?? []);
  const maps = metas.flatMap(({ citationMap }) => (citationMap ? [citationMap] : []));
  if (maps.length === 0) return undefined;
  const projectionVersion = metas.findLast((meta) => meta.projectionVersion !== undefined)?.projectionVersion;
  const warnings = metas.flatMap((meta) =>
    meta.warnings.flatMap((warning) => WarningSchema.safeParse(warning).data ?? []),
  );
  return {
    ...(projectionVersion !== undefined && { projectionVersion }),
    // What a handle stood for first is what it stands for.
    citationMap: Object.assign({}, ...maps.toReversed()),
    ...(warnings.length > 0 && { warnings }),
  };
}
