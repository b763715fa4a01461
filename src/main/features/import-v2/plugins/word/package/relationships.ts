import { posix } from "node:path";
import { readXmlElements } from "../xml/read-xml-elements.ts";
import type { ContentTypes, WordPackage, WordRelationship } from "./word-package.ts";

export const ROOT_RELATIONSHIPS = "_rels/.rels";
export const MAIN_DOCUMENT = "word/document.xml";

/** An address such as "https:", which some programs don't mark as one that leads outside. */
const SCHEME = /^[a-z][a-z\d+.-]+:/i;
const NO_TYPES: ContentTypes = { defaults: new Map(), overrides: new Map() };

export function parseContentTypes(xml: string): ContentTypes {
  const defaults = new Map<string, string>();
  const overrides = new Map<string, string>();
  for (const { name, attributes } of readXmlElements(xml, ["Default", "Override"])) {
    const { Extension: extension, PartName: partName, ContentType: type } = attributes;
    if (!type) continue;
    if (name === "Default" && extension) defaults.set(extension.toLowerCase(), type);
    if (name === "Override" && partName) overrides.set(partName, type);
  }
  return { defaults, overrides };
}

export function contentTypeOf(path: string, { defaults, overrides }: ContentTypes): string | undefined {
  // In "_rels/.rels", all of the name is the extension.
  const extension = path.slice(path.lastIndexOf(".") + 1).toLowerCase();
  return overrides.get(`/${path}`) ?? defaults.get(extension);
}

export function parseRelationshipsXml(
  xml: string,
  sourcePart: string,
  contentTypes = NO_TYPES,
): WordRelationship[] {
  const relationships: WordRelationship[] = [];
  for (const { attributes } of readXmlElements(xml, ["Relationship"])) {
    const { Id: id, Type: type = "", Target: target, TargetMode: targetMode } = attributes;
    if (!id || !target) continue;
    const isExternal = targetMode === "External" || SCHEME.test(target);
    const normalizedTarget = isExternal ? target : resolveTarget(target, sourcePart);
    const contentType = contentTypeOf(normalizedTarget, contentTypes);
    relationships.push({
      id,
      type,
      target,
      sourcePart,
      normalizedTarget,
      isExternal,
      ...(targetMode && { targetMode }),
      ...(contentType && { contentType }),
    });
  }
  return relationships;
}

/** The part in which it stands to what another one refers. */
export function relationshipsPathOf(part: string): string {
  const { dir, base } = posix.parse(part);
  return posix.join(dir, "_rels", `${base}.rels`);
}

/** The path of the part that has this role, or nothing. */
export function targetOf(relationships: readonly WordRelationship[], role: string): string {
  const found = relationships.find(({ type, isExternal }) => !isExternal && type.endsWith(`/${role}`));
  return found?.normalizedTarget ?? "";
}

/** Tells of what the document refers to and the package doesn't hold. */
export function addRelationshipDiagnostics({ relationships, parts, diagnostics }: WordPackage): void {
  for (const { id, isExternal, normalizedTarget } of relationships.document) {
    if (isExternal || isPlace(normalizedTarget) || parts.has(normalizedTarget)) continue;
    diagnostics.push({
      severity: "warning",
      code: "relationship_target_missing",
      message: `Relationship target is not present in DOCX package: ${normalizedTarget}`,
      details: { partPath: normalizedTarget, relationshipId: id },
    });
  }
}

/** A place in the document itself, to which a picture may lead. */
const isPlace = (target: string): boolean => target.startsWith("#");

function resolveTarget(target: string, sourcePart: string): string {
  if (isPlace(target)) return target;
  const folder = sourcePart === ROOT_RELATIONSHIPS ? "" : posix.dirname(sourcePart);
  // Above the root of a package there is nothing.
  return posix.resolve("/", folder, target).slice(1);
}
