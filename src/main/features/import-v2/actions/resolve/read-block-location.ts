import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { RESOURCE_FILENAME_PATTERN } from "../../packages/resource-file-name.ts";
import { BlockLocationError } from "./block-location-error.ts";
import { decodeSystemPath, type SystemPathOptions } from "./decode-system-path.ts";

export type BlockLocation =
  | {
      readonly scheme: "system";
      readonly uri: string;
      readonly targetPath: string;
      readonly expectedSha256?: string;
      readonly isDirectory: boolean;
    }
  | {
      readonly scheme: "res";
      readonly uri: string;
      readonly filename: string;
      /** By which people know it. */
      readonly name?: string;
    };

const FOLDER_UID_PREFIX = "filesystem:";

/** Where the file of a block is, by what the block itself says. */
export function readBlockLocation(
  blockId: string,
  metadata: string | null,
  sourceUid: string | null,
  options: SystemPathOptions = {},
): BlockLocation {
  const fail = (detail: string, errorOptions?: ErrorOptions): never => {
    throw new BlockLocationError(blockId, detail, errorOptions);
  };
  const { entity } = parseMetadata(metadata, fail);
  if (!isRecord(entity)) return fail("metadata.entity is missing");
  const { properties } = entity;
  if (!isRecord(properties)) return fail("metadata.entity.properties is missing");
  const location = properties.location ?? locateAttachment(properties);
  if (!isRecord(location)) {
    if (!isFolderEntity(entity) || !sourceUid?.startsWith(FOLDER_UID_PREFIX)) {
      return fail("metadata.entity.properties.location is missing");
    }
    const targetPath = sourceUid.slice(FOLDER_UID_PREFIX.length);
    if (!targetPath) return fail("filesystem folder sourceUid has empty path");
    return { scheme: "system", uri: sourceUid, targetPath, isDirectory: true };
  }

  const { uri } = location;
  if (typeof uri !== "string" || uri === "") {
    return fail("metadata.entity.properties.location.uri is missing");
  }
  const [, scheme, rest = ""] = /^([a-z]+):\/\/(.*)$/s.exec(uri) ?? [];
  switch (scheme) {
    case undefined:
      return fail(`location.uri has no recognizable scheme: ${uri}`);
    case "system": {
      if (!rest) return fail("location.uri has empty path");
      const { hash } = properties;
      const expectedSha256 = typeof hash === "string" && hash ? hash : undefined;
      return { scheme, uri, targetPath: decodeSystemPath(rest, options), expectedSha256, isDirectory: false };
    }
    case "res":
      if (!rest) return fail("res:// URI has empty filename");
      if (!RESOURCE_FILENAME_PATTERN.test(rest)) {
        return fail(`MALFORMED_RESOURCE_URI: filename '${rest}' does not match <sha256>.<ext>`);
      }
      return { scheme, uri, filename: rest, ...nameOf(properties) };
    default:
      return fail(`unsupported location.uri scheme '${scheme}' (expected 'system' or 'res')`);
  }
}

/** What is attached to a mail only names the stored file. */
function locateAttachment({ resource_uri: uri }: PlainRecord): PlainRecord | undefined {
  return typeof uri === "string" ? { uri } : undefined;
}

function nameOf({ filename: name }: PlainRecord): { name?: string } {
  return typeof name === "string" ? { name } : {};
}

function parseMetadata(
  metadata: string | null,
  fail: (detail: string, options?: ErrorOptions) => never,
): PlainRecord {
  if (!metadata) return fail("block metadata is empty; entity.properties.location required");
  let parsed: unknown;
  try {
    parsed = JSON.parse(metadata);
  } catch (cause) {
    return fail("invalid metadata JSON", { cause });
  }
  return typeof parsed === "object" && parsed !== null
    ? (parsed as PlainRecord)
    : fail("metadata is not an object");
}

function isFolderEntity({ type, subtype }: PlainRecord): boolean {
  if (subtype === "filesystem-folder") return true;
  return type === "Collection" && typeof subtype === "string" && subtype.startsWith("filesystem");
}
