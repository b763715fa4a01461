import { isRecord, type PlainRecord } from "../../../libs/parse-record.ts";
import type { ResolverInput } from "../identity/resolver-records.ts";
import type { AliasField, FieldMapping } from "./field-mappings.ts";
import { firstText } from "./first-text.ts";

type Identity = Pick<ResolverInput, "email" | "phone" | "handle" | "sourceId">;
type RelatedEntity = Identity & Pick<ResolverInput, "kind" | "label">;

const FIELDS = {
  email: "email",
  phone: "phone",
  handle: "handle",
  source_id: "sourceId",
} as const satisfies Record<AliasField, keyof Identity>;

/** The entities that a property names. */
export function readRelatedEntities(
  properties: PlainRecord,
  property: string,
  mapping: FieldMapping,
): RelatedEntity[] {
  const value = properties[property];
  if (value === undefined || value === null) return [];
  const name = mapping.namedBy && firstText(properties, mapping.namedBy);
  return listValues(value, mapping).flatMap((each) => {
    if (isRecord(each)) return describeRecord(each, mapping) ?? [];
    const text = typeof each === "string" ? each.trim() : "";
    if (text === "" || mapping.identifies?.(text) === false) return [];
    // With both, the longer label that an entity keeps is also the one that tells most.
    return describeText(text, name ? `${name} <${text}>` : text, mapping);
  });
}

function listValues(value: unknown, { array }: FieldMapping): readonly unknown[] {
  if (!array) return [value];
  if (Array.isArray(value)) return value;
  return typeof value === "string" && value.includes(",")
    ? value.split(",").filter((piece) => piece.trim() !== "")
    : [value];
}

function describeText(
  text: string,
  label: string,
  { otherKind: kind, otherAliasKind }: FieldMapping,
): RelatedEntity {
  return { kind, label, ...(otherAliasKind && { [FIELDS[otherAliasKind]]: text }) };
}

function describeRecord(
  record: PlainRecord,
  { otherKind: kind, otherAliasKind, identifies }: FieldMapping,
): RelatedEntity | undefined {
  const identity: Identity = {
    email: firstText(record, "email"),
    phone: firstText(record, "phone", "number"),
    handle: firstText(record, "handle"),
    sourceId: firstText(record, "source_id", "sourceId"),
  };
  const { email, phone, handle, sourceId } = identity;
  const known = (otherAliasKind && identity[FIELDS[otherAliasKind]]) ?? email ?? phone ?? handle ?? sourceId;
  if (identifies && known === undefined) return undefined;
  const label = firstText(record, "name") ?? known;
  return label === undefined ? undefined : { kind, label, ...identity };
}
