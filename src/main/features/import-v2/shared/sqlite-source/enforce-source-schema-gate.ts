import type { PluginContext } from "../../framework/plugin-context.ts";
import type { SourceSchemaDetection } from "../../framework/source-schema-detection.ts";
import { buildSchemaRefusalMessage, type SchemaRefusal } from "./schema-refusal-message.ts";

export const UNRECOGNIZED_SOURCE_SCHEMA_CODE = "unrecognized-source-schema";

export interface SourceSchemaGate extends SchemaRefusal {
  readonly detection: Pick<SourceSchemaDetection, "compatible" | "version"> | null | undefined;
  /** Whether the import updates an existing datastore. */
  readonly isUpdate: boolean;
  readonly context: Pick<PluginContext, "logger" | "pushWarning">;
}

/**
 * Keeps an existing datastore from being updated out of a source with an unknown schema: what can't be read there
 * would be deleted here. A new datastore has nothing to lose and only gets a warning.
 */
export function enforceSourceSchemaGate(gate: SourceSchemaGate): void {
  const { detection, findings, isUpdate, pluginName, sourceHint, context } = gate;
  if (detection?.compatible !== false) return;
  if (isUpdate) throw new Error(buildSchemaRefusalMessage(gate));
  const { missingTables, missingColumns, corroborationFailures } = findings;
  const details = {
    detectedVersion: detection.version,
    sourceHint,
    missingTables,
    missingColumns,
    corroborationFailures,
  };
  context.logger.warn(
    `[${pluginName}] Proceeding with fresh import despite unrecognized source schema`,
    details,
  );
  context.pushWarning({
    code: UNRECOGNIZED_SOURCE_SCHEMA_CODE,
    message:
      `Proceeding with fresh import despite an unrecognized ${pluginName} source schema` +
      " (likely an OS upgrade changed the source database)." +
      " Update-syncs against existing datastores are refused until the plugin supports this schema.",
    details,
  });
}
