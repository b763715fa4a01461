/*
 * Builds the text with which an update is refused, setting the optional hint and the findings
 * between fixed sentences.
 */
import type { SchemaFindings } from "./schema-findings.ts";

export interface SchemaRefusal {
  readonly pluginName: string;
  readonly sourceHint?: string | undefined;
  readonly findings: Readonly<SchemaFindings>;
}

/** Why an update from a source with an unknown schema is refused. */
export function buildSchemaRefusalMessage({ pluginName, sourceHint, findings }: SchemaRefusal): string {
  const hint = sourceHint ? ` (${sourceHint})` : "";
  return (
    `${pluginName} source schema is unrecognized${hint} — likely an OS upgrade changed the source database.` +
    ` Refusing to update-sync the existing datastore to protect its data.${describeFindings(findings)}` +
    " A fresh import into a new datastore is still allowed; plugin support for the new schema is required."
  );
}

/**
 * Empty lists are dropped, and each sentence brings its own leading space, so that they join
 * without a separator: the missing table "chat" gives " Missing tables: chat.", and no findings
 * give an empty string, which leaves no gap in the message.
 */
function describeFindings(findings: Readonly<SchemaFindings>): string {
  return [
    ["Missing tables", findings.missingTables] as const,
    ["Missing columns", findings.missingColumns] as const,
    ["Failed checks", findings.corroborationFailures] as const,
  ]
    .filter(([, found]) => found.length > 0)
    .map(([title, found]) => ` ${title}: ${found.join(", ")}.`)
    .join("");
}
