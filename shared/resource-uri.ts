const RESOURCE_TYPES = [
  "block",
  "project",
  "datastore",
  "datasource",
  "collection",
  "context-package",
] as const;
export type ResourceType = (typeof RESOURCE_TYPES)[number];

/** Which kind of id names the resource: its row's, its source's, one that holds everywhere, or its name. */
export type ResourceIdentifier = "primary" | "source_uid" | "guid" | "name";

/** What an address of our scheme leads to, such as `kestrune://vault/<vaultId>/block/42` or `kestrune://block/uid/a1`. */
export interface ParsedResourceUri {
  readonly type: ResourceType;
  /** A number for the ids of rows. */
  readonly id: string | number;
  readonly identifier: ResourceIdentifier;
  /** The active vault where there is none. */
  readonly vaultGuid?: string;
  readonly contextPackagePart?:
    | { readonly kind: "manifest" }
    | { readonly kind: "chunk"; readonly chunkId: string };
}

const CONTEXT_PACKAGE =
  /^kestrune:\/\/vault\/(?<vault>[^/]+)\/context-package\/(?<id>[^/]+)\/(?:manifest|chunk\/(?<chunk>[^/]+))$/;
/**
 * The qualifier is only taken if another slash follows: in `block/42` the 42 is the value, in
 * `block/uid/a1` the `uid` is the qualifier.
 */
const RESOURCE =
  /^kestrune:\/\/(?:vault\/(?<vault>[^/]+)\/)?(?<type>[A-Za-z0-9-]+)(?:\/(?<qualifier>\w+))?\/(?<value>.+)$/s;

const QUALIFIERS: Readonly<Record<string, ResourceIdentifier>> = { uid: "source_uid", guid: "guid" };

/** Gives null for whatever is no such address. */
export function parseResourceUri(uri: string): ParsedResourceUri | null {
  const contextPackage = CONTEXT_PACKAGE.exec(uri)?.groups;
  if (contextPackage) return parseContextPackage(contextPackage);
  const { vault, type, qualifier, value = "" } = RESOURCE.exec(uri)?.groups ?? {};
  if (!isResourceType(type) || type === "context-package") return null;
  // Only own keys count, since a qualifier such as `constructor` would otherwise find what every
  // object inherits.
  const known = qualifier && Object.hasOwn(QUALIFIERS, qualifier) ? QUALIFIERS[qualifier] : undefined;
  const identifier = known ?? (qualifier ? "primary" : defaultIdentifierOf(type));
  const name = qualifier && !known ? `${qualifier}/${value}` : value;
  // Digits at the front are enough: `block/42/intro` has 42 as its qualifier at first, is joined
  // to `42/intro` again and ends as row 42. Without digits the id stays a string.
  const number = identifier === "primary" ? /^\d+/.exec(name)?.[0] : undefined;
  const id = number ? Number(number) : name;
  return { type, id, identifier, ...(vault && { vaultGuid: vault }) };
}

/** Context packages have addresses of their own. */
export function buildResourceUri(
  type: ResourceType,
  id: string | number,
  identifier: ResourceIdentifier = defaultIdentifierOf(type),
  vaultId?: string,
): string {
  if (type === "context-package") {
    throw new Error("Context package resources must use the manifest or chunk URI templates.");
  }
  const vault = vaultId ? `vault/${vaultId}/` : "";
  return `kestrune://${vault}${type}/${qualifierOf(type, identifier)}${id}`;
}

/**
 * Ids are decoded after the pattern has split the address, so an encoded slash stays within its
 * id. A malformed percent sequence makes decoding throw, which ends as null.
 */
function parseContextPackage(parts: Readonly<Record<string, string>>): ParsedResourceUri | null {
  try {
    const { vault, id, chunk } = parts;
    return {
      type: "context-package",
      id: decodeURIComponent(id!),
      identifier: "guid",
      vaultGuid: decodeURIComponent(vault!),
      contextPackagePart:
        chunk === undefined ? { kind: "manifest" } : { kind: "chunk", chunkId: decodeURIComponent(chunk) },
    };
  } catch {
    return null;
  }
}

function isResourceType(type: string | undefined): type is ResourceType {
  return RESOURCE_TYPES.some((known) => known === type);
}

function defaultIdentifierOf(type: ResourceType): ResourceIdentifier {
  if (type === "datasource") return "name";
  return type === "collection" ? "guid" : "primary";
}

function qualifierOf(type: ResourceType, identifier: ResourceIdentifier): string {
  if (identifier === "source_uid") return "uid/";
  // A guid is the default of collections, so theirs is read back without a qualifier.
  return identifier === "guid" && type !== "collection" && type !== "datasource" ? "guid/" : "";
}
