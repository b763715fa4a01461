import {
  deriveUrlProperties as deriveCommonProperties,
  type UrlProperties,
} from "../../bookmarks/derive-url-properties.ts";

export interface RaindropUrlProperties extends UrlProperties {
  readonly normalizedUrl?: string;
}

export function deriveUrlProperties(text: string): RaindropUrlProperties {
  const normalizedUrl = URL.parse(text)?.href;
  return { ...deriveCommonProperties(text), ...(normalizedUrl && { normalizedUrl }) };
}
