import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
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
    const text = typeof each === "string" ? withoutScheme(each.trim()) : "";
    if (text === "" || mapping.identifies?.(text) === false) return [];
    return describeText(text, name, mapping);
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
  name: string | undefined,
  { otherKind: kind, otherAliasKind }: FieldMapping,
): RelatedEntity {
  return { kind, label: labelOf(text, name), ...(otherAliasKind && { [FIELDS[otherAliasKind]]: text }) };
}

function describeRecord(
  record: PlainRecord,
  { otherKind: kind, otherAliasKind, identifies }: FieldMapping,
): RelatedEntity | undefined {
  const email = firstText(record, "email");
  const identity: Identity = {
    email: email && withoutScheme(email),
    phone: firstText(record, "phone", "number"),
    handle: firstText(record, "handle"),
    sourceId: firstText(record, "source_id", "sourceId"),
  };
  const known =
    (otherAliasKind && identity[FIELDS[otherAliasKind]]) ??
    Object.values(identity).find((text) => text !== undefined);
  const name = firstText(record, "name");
  if (known !== undefined) return { kind, label: labelOf(known, name), ...identity };
  return name === undefined || identifies ? undefined : { kind, label: name };
}

/** Two people of one block may have the same name, and of all labels that it gets an entity keeps the longest. */
function labelOf(known: string, name: string | undefined): string {
  return name ? `${name} <${known}>` : known;
}

/** Calendars write addresses as links. */
function withoutScheme(text: string): string {
  return text.replace(/^mailto:/i, "");
}
