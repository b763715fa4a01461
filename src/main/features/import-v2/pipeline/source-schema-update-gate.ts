import type { PipelineReferences } from "../framework/pipeline-context.ts";
import type { SourceSchemaDetection } from "../framework/source-schema-detection.ts";
import { createEmptySchemaFindings } from "../shared/sqlite-source/schema-findings.ts";
import { buildSchemaRefusalMessage } from "../shared/sqlite-source/schema-refusal-message.ts";

export interface SourceSchemaGateInput {
  readonly eventType: PipelineReferences["eventType"];
  readonly sourceSchema: SourceSchemaDetection | undefined;
  readonly pluginName: string;
}

export type SourceSchemaVerdict =
  | { readonly action: "pass" }
  | {
      readonly action: "warn" | "refuse";
      readonly reason: string;
      readonly details: Pick<SourceSchemaDetection, "family" | "version" | "method">;
    };

/** A source that its plugin can't read properly may fill a new datastore, but not change an existing one. */
export function evaluateSourceSchemaUpdateGate({
  eventType,
  sourceSchema,
  pluginName,
}: SourceSchemaGateInput): SourceSchemaVerdict {
  if (sourceSchema?.compatible !== false) return { action: "pass" };
  const { family = "unknown", version = "unknown", method = "unknown" } = sourceSchema;
  const details = { family, version, method };
  if (eventType !== "update") {
    const reason =
      `Proceeding despite an incompatible source schema for ${pluginName} (version '${version}', family` +
      ` '${family}'). Update-syncs against existing datastores are refused until the plugin supports this schema.`;
    return { action: "warn", reason, details };
  }
  const failure = `detected source schema version '${version}' (family '${family}') is incompatible with this plugin`;
  const findings = { ...createEmptySchemaFindings(), corroborationFailures: [failure] };
  const reason = buildSchemaRefusalMessage({ pluginName, sourceHint: "pipeline gate", findings });
  return { action: "refuse", reason, details };
}
