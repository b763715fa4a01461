import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";

/**
 * Imported documents are shown without access to our origin, so the browser sends no cookie for their images.
 * Their address begins with a pass instead (`/~pass/kestrune/local//vault/letters/a.html`). It opens what lies
 * in the document's folder and below, and nothing else.
 */
export class FolderPasses {
  readonly #key = randomBytes(32);

  /** The document's address with the pass to its folder in front. */
  attach(pathname: string): string {
    return `/~${this.#passTo(pathname.slice(0, pathname.lastIndexOf("/") + 1))}${pathname}`;
  }

  isAttached(pathname: string): boolean {
    return pathname.startsWith("/~");
  }

  opens(pathname: string): boolean {
    const [, pass, path] = /^\/~([0-9a-f]{64})(\/.*)$/.exec(pathname) ?? [];
    // An escaped separator could lead out of the folder once it is decoded.
    if (!pass || !path || /%2f|%5c/i.test(path)) return false;
    const given = Buffer.from(pass);
    return foldersAbove(path).some((folder) => timingSafeEqual(given, Buffer.from(this.#passTo(folder))));
  }

  #passTo(folder: string): string {
    return createHmac("sha256", this.#key).update(folder).digest("hex");
  }
}

function foldersAbove(path: string): string[] {
  return [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index + 1));
}
