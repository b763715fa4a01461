/*
 * Finds the source id and the label by which a component of a block is known, and the language it
 * is written in. The id is taken from the first field that holds a text, in one order for
 * artifacts and another for files. When these fields give nothing, the place of the component in
 * its block serves instead.
 */
import type { PlainRecord } from "../../../../../shared/values.ts";
import type { ResolverInput } from "../identity/resolver-records.ts";
import type { ComponentEntity } from "./component-entities.ts";
import type { ComponentMapping } from "./component-mappings.ts";
import { firstText } from "./first-text.ts";

type ComponentIdentity = Required<Pick<ResolverInput, "label" | "sourceId">>;

/**
 * Entries must be in small letters and trimmed, as the language is when it is looked up here.
 */
const NO_LANGUAGE: ReadonlySet<string> = new Set(["", "plaintext", "text", "unknown"]);

/** Nothing when neither an id nor a name can be found. */
export function identifyComponent(
  { componentId, properties }: ComponentEntity,
  { reading }: Pick<ComponentMapping, "reading">,
  blockUid: string,
): ComponentIdentity | undefined {
  // Importers count the components of each block anew.
  const place = componentId && `${blockUid}#${componentId}`;
  // A place holds only within its block, so it comes last: component "code-0" of block "uid"
  // becomes "uid#code-0".
  const sourceId = (reading === "artifact" ? findArtifactId(properties) : findFileId(properties)) ?? place;
  if (sourceId === undefined) return undefined;
  const label =
    reading === "artifact"
      ? firstText(properties, "title", "name", "file_name", "filename", "artifact_id")
      : firstText(properties, "filename", "file_name", "transfer_name", "title", "name");
  return { sourceId, label: label ?? sourceId };
}

/** In small letters: the same language is written in many ways. */
export function findLanguage({ properties }: ComponentEntity): string | undefined {
  const language = firstText(properties, "language")?.trim().toLowerCase() ?? "";
  return NO_LANGUAGE.has(language) ? undefined : language;
}

function findFileId(properties: PlainRecord): string | undefined {
  // The order is one of preference: a file with both a sha256 and a hash is known by its sha256.
  const content = ["resource_uri", "sha256", "asset_id", "attachment_guid", "hash", "md5_hash"];
  return firstText(properties, ...content) ?? deriveFileId(properties);
}

/** A name alone is that of many files. */
function deriveFileId(properties: PlainRecord): string | undefined {
  const address = firstText(properties, "target_uid", "url", "source_url");
  if (address !== undefined) return address;
  const category = firstText(properties, "category");
  // A missing name is written as null, so the category "photo" alone gives ["photo",null].
  if (category !== undefined) return JSON.stringify([category, properties.name]);
  const name = firstText(properties, "filename", "file_name");
  const size = properties.size_bytes ?? properties.file_size;
  // JSON keeps the two parts apart: "a.pdf" with 1200 bytes gives ["a.pdf",1200]. Without a
  // numeric size there is no id.
  return name !== undefined && typeof size === "number" ? JSON.stringify([name, size]) : undefined;
}

function findArtifactId(properties: PlainRecord): string | undefined {
  const artifactId = firstText(properties, "artifact_id");
  if (artifactId === undefined)
    return firstText(properties, "resource_uri", "sha256", "file_name", "filename");
  // Versions are told apart: artifact "a1" without a version gives ["a1",null], which differs from
  // that of any named version.
  return JSON.stringify([artifactId, firstText(properties, "version_uuid") ?? null]);
}
