import { type CatalogModel, CatalogModelSchema } from "../../../../shared/models/catalog-model.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { CatalogDiagnostic } from "./catalog-source.ts";
import { errorNameOf } from "./error-name-of.ts";

export interface SourceReading {
  readonly models: readonly CatalogModel[];
  readonly diagnostics: readonly CatalogDiagnostic[];
}

/** What a source has given, without the entries that are no models. */
export function readSource(
  source: string,
  outcome: PromiseSettledResult<readonly unknown[]>,
  logger: NamedLogger,
): SourceReading {
  if (outcome.status === "fulfilled") return checkEntries(source, outcome.value);
  const { reason } = outcome;
  logger.warn("model-catalog source failed", { source, errorName: errorNameOf(reason) });
  const name = reason instanceof Error ? reason.name : "unknown error";
  const message = `Source "${source}" failed: ${name}.`;
  return { models: [], diagnostics: [{ severity: "error", source, code: "source-failed", message }] };
}

function checkEntries(source: string, entries: readonly unknown[]): SourceReading {
  const models = entries.flatMap((entry) => CatalogModelSchema.safeParse(entry).data ?? []);
  const invalidCount = entries.length - models.length;
  if (invalidCount === 0) return { models, diagnostics: [] };
  const diagnostic: CatalogDiagnostic =
    models.length === 0
      ? {
          severity: "error",
          source,
          code: "source-zeroed",
          message: `Source "${source}" produced ${entries.length} model(s) but none were valid.`,
        }
      : {
          severity: "warn",
          source,
          code: "invalid-model",
          message: `Dropped ${invalidCount} invalid model(s) from source "${source}".`,
        };
  return { models, diagnostics: [diagnostic] };
}
