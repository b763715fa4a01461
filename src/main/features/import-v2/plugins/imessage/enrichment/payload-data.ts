import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import { readPropertyList, withoutBytes } from "../../../../../libs/property-list.ts";
import { follow, resolveNSKeyedArchiver, rootOf, textIn } from "./keyed-archive.ts";

const URL_BALLOON_PROVIDER = "com.apple.messages.URLBalloonProvider";

export interface UrlPreview {
  readonly url: string;
  readonly title?: string;
  readonly summary?: string;
  readonly imageUrl?: string;
  readonly siteName?: string;
  readonly originalUrl?: string;
}

/** What an app within Messages sent, or the preview of a link. */
export interface IMessagePayload {
  readonly provider: string;
  readonly data: UrlPreview | PlainRecord;
  /** The data is the whole property list, as it was sent. */
  readonly raw?: true;
}

export function parsePayloadData(
  blob: Uint8Array | null,
  balloonBundleId: string | null | undefined,
): IMessagePayload | undefined {
  const list = readPropertyList(blob);
  if (!list) return undefined;
  if (!balloonBundleId) return { provider: "generic", data: withoutBytes(list), raw: true };
  if (balloonBundleId === URL_BALLOON_PROVIDER) {
    return { provider: "url-preview", data: extractUrlPreview(list) ?? withoutBytes(list) };
  }
  const data = resolveNSKeyedArchiver(list);
  return data
    ? { provider: balloonBundleId, data: withoutBytes(data) }
    : { provider: balloonBundleId, data: withoutBytes(list), raw: true };
}

export function extractUrlPreview(list: PlainRecord): UrlPreview | undefined {
  const root = rootOf(list);
  const places = [
    list,
    list.LPLinkMetadata,
    isRecord(root) ? follow(root.richLinkMetadata, list) : undefined,
  ];
  for (const place of places) {
    const preview = isRecord(place) ? extractUrlPreviewFromObject(place, list) : undefined;
    if (preview) return preview;
  }
  return undefined;
}

export function extractUrlPreviewFromObject(
  object: PlainRecord,
  archive: PlainRecord = {},
): UrlPreview | undefined {
  const find = (...names: readonly string[]) =>
    names.map((name) => textIn(object[name], archive)).find((text) => text);
  const findIn = (name: string) => {
    const inner = follow(object[name], archive);
    return isRecord(inner) ? textIn(inner.URL, archive) : undefined;
  };
  const url = find("URL", "url");
  if (!url) return undefined;
  const preview = {
    title: find("title"),
    summary: find("summary", "selectedText"),
    imageUrl: find("imageURL", "iconURL") ?? findIn("imageMetadata") ?? findIn("iconMetadata"),
    siteName: find("siteName"),
    originalUrl: find("originalURL", "originalUrl"),
  };
  return { url, ...Object.fromEntries(Object.entries(preview).filter(([, text]) => text !== undefined)) };
}
