/*
 * Builds the root and the attachment nodes of the tree, leaving out optional fields without a
 * value rather than storing them as undefined.
 */
import type { EnexExportAttributes, EnexResource, EnexRoot } from "./enex-note.ts";
import type { ParsePosition } from "./parse-position.ts";

export function createEnexRoot({
  children = [],
  position,
  ...attributes
}: EnexExportAttributes & Partial<Pick<EnexRoot, "children" | "position">> = {}): EnexRoot {
  // Drops empty texts as well as undefined.
  const given = Object.fromEntries(Object.entries(attributes).filter(([, value]) => value));
  return { type: "enexRoot", attributes: given, children, ...(position && { position }) };
}

export function createEnexResource({
  position,
  ...fields
}: EnexResource["data"] & { readonly position?: ParsePosition }): EnexResource {
  const { hash, data, mime, ...optional } = fields;
  // Only undefined goes: `attachment: false` or a width of 0 says something and stays.
  const given = Object.fromEntries(Object.entries(optional).filter(([, value]) => value !== undefined));
  return { type: "enexResource", data: { hash, data, mime, ...given }, ...(position && { position }) };
}
