export interface UrlProperties {
  readonly scheme?: string;
  readonly host?: string;
  readonly domain?: string;
  readonly valid: boolean;
}

export function deriveUrlProperties(text: string): UrlProperties {
  const url = URL.parse(text);
  if (!url) return { valid: false };
  const host = url.hostname.toLowerCase();
  return {
    scheme: url.protocol.replace(/:$/, "").toLowerCase(),
    host,
    domain: host.replace(/^www\./, ""),
    valid: true,
  };
}
