/*
 * Builds the input by which the resolver looks up a block's own entity. Projection and renaming
 * both use it, so they arrive at the same identity for the same block.
 */
import type { ResolverInput } from "../identity/resolver-records.ts";
import { firstText } from "./first-text.ts";
import type { ProjectionRequest } from "./projection-records.ts";

const LONGEST_LABEL = 160;

/** What a block's own entity is known by. */
export function buildPrimaryInput(
  { sourceUid, datasourceName, datastoreGuid }: Omit<ProjectionRequest["block"], "id" | "metadata">,
  { type, subtype, properties }: ProjectionRequest["entity"],
  observedAt: number,
): ResolverInput {
  // An empty name still counts as one, since ?? goes on only from null or undefined; an empty uid
  // is skipped by ||.
  const label = properties.name ?? properties.full_name ?? properties.title ?? (sourceUid || subtype || type);
  return {
    kind: type,
    label: writeValue(label).slice(0, LONGEST_LABEL),
    email: firstText(properties, "email"),
    phone: firstText(properties, "phone"),
    handle: firstText(properties, "handle"),
    sourceId: firstText(properties, "source_id", "sourceId") ?? sourceUid,
    sourceSystem: datasourceName,
    datastoreGuid,
    observedAt,
  };
}

function writeValue(value: unknown): string {
  // String() would turn any plain object into the same "[object Object]".
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}
