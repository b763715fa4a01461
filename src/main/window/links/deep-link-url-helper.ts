import { PRODUCT_SCHEME } from "./product-scheme.ts";

export interface DeepLink {
  readonly action: string;
  readonly params: Record<string, string>;
}

/** Reads and builds the application's own links. */
export class DeepLinkUrlHelper {
  parseUrl(url: string): DeepLink {
    const { pathname, searchParams } = new URL(url);
    return { action: pathname.replace(/^\//, ""), params: Object.fromEntries(searchParams) };
  }

  buildUrl(action: string, params: Readonly<Record<string, string>> = {}): string {
    const url = new URL(`${PRODUCT_SCHEME}://${action}`);
    for (const [name, value] of Object.entries(params)) url.searchParams.set(name, value);
    return url.href;
  }
}
