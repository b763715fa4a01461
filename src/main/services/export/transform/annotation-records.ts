import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { vendorAnnotationType } from "../../../features/import-v2/parsing/annotation-types.ts";
import type { AnnotationNode } from "./annotation-node.ts";
import { canonicalAnnotationType } from "./annotation-vocabulary.ts";
import type { AnnotationAttributes } from "./transform-rule.ts";

/** An annotation that knows its place in the text, and not what lies in it. */
export interface PlacedAnnotation extends Omit<AnnotationNode, "children" | "range"> {
  readonly start: number;
  readonly end: number;
}

const RANGE = /^[[(](\d+)\.\.(\d+)[\])]$/;

/** A stored list of annotations; nothing when it is damaged. Many blocks have none at all. */
export function readAnnotationList(json: string | null | undefined): PlainRecord[] | undefined {
  if (!json) return [];
  try {
    const list: unknown = JSON.parse(json);
    if (list === null) return [];
    return Array.isArray(list) ? list.filter(isRecord) : undefined;
  } catch {
    return undefined;
  }
}

export function parseRange(range: unknown): { start: number; end: number } | undefined {
  const [, start, end] = RANGE.exec(String(range)) ?? [];
  return end === undefined ? undefined : { start: Number(start), end: Number(end) };
}

/** Nothing when the record has no type or no place. */
export function normalizeAnnotationRecord(
  record: PlainRecord,
  kind: "block" | "mark",
): PlacedAnnotation | undefined {
  const { type: storedType, start, end, selfClosing } = record;
  if (typeof storedType !== "string") return undefined;
  const place = Number.isInteger(start) && Number.isInteger(end) ? { start, end } : parseRange(record.range);
  if (!place) return undefined;
  const type = canonicalAnnotationType(storedType);
  const attributes = normalizeAnnotationAttributes(type, attributesOf(record));
  return {
    ...(place as { start: number; end: number }),
    type,
    storedType,
    kind: selfClosing ? "object" : kind,
    attributes: { ...attributes, originalType: storedType },
  };
}

export function attributesOf({ attributes }: PlainRecord): AnnotationAttributes {
  return isRecord(attributes) ? attributes : {};
}

type Normalizer = (given: Readonly<Record<string, string | undefined>>) => PlainRecord;

const toTag: Normalizer = ({ tag, name, label }) => ({ tag: tag ?? name ?? label ?? "" });
const toLanguage: Normalizer = ({ language, lang }) => withLanguage(language ?? lang);

const NORMALIZERS: ReadonlyMap<string, Normalizer> = new Map(
  Object.entries<Normalizer>({
    link: ({ url, href, pageName, displayText = pageName, title = displayText }) => ({
      url: url ?? href ?? pageName ?? "",
      ...(displayText !== undefined && { displayText }),
      ...(title !== undefined && { title }),
    }),
    tag: toTag,
    hashtag: toTag,
    roam_tag: toTag,
    mention: ({ username, userName, name, displayText }) => {
      const found = username ?? userName ?? name ?? displayText;
      return found === undefined ? {} : { username: found };
    },
    // Nobody outside of the vault knows the address by which the source called a stored file.
    media: ({ src, url, resource_uri }) => {
      const found = resource_uri?.trim() ? resource_uri : (src ?? url ?? "");
      return { src: found.trim() === "" ? "" : found };
    },
    code_block: toLanguage,
    fence: toLanguage,
  }).map(([type, normalize]) => [vendorAnnotationType(type), normalize]),
);

/** Sources name the same things differently. */
export function normalizeAnnotationAttributes(
  type: string,
  attributes: AnnotationAttributes,
): AnnotationAttributes {
  const normalize = NORMALIZERS.get(type);
  if (!normalize) return attributes;
  const texts = Object.entries(attributes).filter(
    (entry): entry is [string, string] => typeof entry[1] === "string",
  );
  return { ...attributes, ...normalize(Object.fromEntries(texts)) };
}

function withLanguage(language: string | undefined): PlainRecord {
  return language === undefined ? {} : { language };
}
