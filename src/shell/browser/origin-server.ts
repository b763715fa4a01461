import { randomBytes } from "node:crypto";
import { realpath } from "node:fs/promises";
import type { IncomingMessage, RequestListener, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join, normalize, sep } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { fromPageAddress, PAGE_ORIGIN } from "../../../shared/page-address.ts";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { SchemeAnswer } from "../api/scheme.ts";
import { contentTypeOf, mayHoldScripts } from "./content-type.ts";
import { FolderPasses } from "./folder-passes.ts";
import type { Schemes } from "./schemes.ts";
import { type AnswerHeaders, sendFile } from "./send-file.ts";

export interface OriginServerOptions {
  readonly schemes: Schemes;
  /** The built pages. Only documents from here are the application's own. */
  readonly pageFolder: string;
  readonly logger?: NamedLogger;
}

// The browser's start waits for this server, and an import would load all of Node's web client with it.
const { createServer } = process.getBuiltinModule("node:http");

// Without "allow-same-origin": imported documents reach neither our storage nor our files.
const FOREIGN_DOCUMENT_POLICY = "sandbox allow-scripts";

const COOKIE_LIFETIME_MS = 365 * 24 * 3600 * 1000;

const RENEWAL_HOLDS_MS = 1_000;

export interface AdmissionCookie {
  readonly name: string;
  readonly value: string;
  /** Seconds since the epoch. Without an end the browser would forget it together with its last window. */
  readonly expires: number;
}

/**
 * Serves the application's pages and the files that they show, only to the browser that we started. At the
 * root lies an empty page, for work that needs our origin but no window.
 */
export class OriginServer {
  /** Admits its sender. */
  readonly cookie = { name: "kestrune", value: randomBytes(32).toString("hex") };

  readonly #schemes: Schemes;
  readonly #pageFolder: string;
  readonly #logger: NamedLogger;
  readonly #folderPasses = new FolderPasses();
  readonly #ownPaths = new Map<string, RequestListener>();
  #admission: { readonly endsAt: number; readonly renew: () => Promise<void> } | undefined;
  #renewal: Promise<void> | undefined;
  readonly #server = createServer((request, response) => void this.#serve(request, response));

  constructor({ schemes, pageFolder, logger = console }: OriginServerOptions) {
    this.#schemes = schemes;
    this.#pageFolder = join(pageFolder, sep);
    this.#logger = logger;
  }

  get port(): number {
    return (this.#server.address() as AddressInfo).port;
  }

  async listen(): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    this.#server.once("error", reject).listen(0, "127.0.0.1", resolve);
    await promise;
  }

  async close(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#server.close(() => resolve());
    this.#server.closeAllConnections();
    await promise;
  }

  /** Lets a browser in as long as this server lives. The function puts the cookie into that browser alone. */
  async admit(store: (cookie: AdmissionCookie) => Promise<void>): Promise<void> {
    const endsAt = Date.now() + COOKIE_LIFETIME_MS;
    await store({ ...this.cookie, expires: endsAt / 1000 });
    this.#admission = { endsAt, renew: () => this.admit(store) };
  }

  /** Leaves the requests below a path, such as "/parcels/", to someone else. They come from our pages only. */
  serveBelow(path: string, serve: RequestListener): void {
    this.#ownPaths.set(path, serve);
  }

  /**
   * Whether an address, in either form, is that of one of the application's own pages. With a pass in it, an
   * imported document has led there.
   */
  isOwnPage(address: string): boolean {
    const hasPass = address.startsWith(`${PAGE_ORIGIN}/~`);
    return !hasPass && this.#ownFileAt(fromPageAddress(address)) !== undefined;
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { href, pathname } = new URL(`${PAGE_ORIGIN}${request.url}`);
    const address = fromPageAddress(href);
    const listener = this.#ownPaths.get(pathname.slice(0, pathname.indexOf("/", 1) + 1));
    try {
      if (!this.#sendsCookie(request) && !this.#folderPasses.opens(pathname)) {
        await this.#turnAway(href, response);
      } else if (listener) {
        await listener(request, response);
      } else if (request.method !== "GET" && request.method !== "HEAD") {
        response.writeHead(405, { allow: "GET, HEAD" }).end();
      } else {
        await this.#answer(address, pathname, request, response);
      }
    } catch (error) {
      // The page stops reading whenever it has seen enough of a file.
      if (response.destroyed) return;
      this.#logger.warn("A file or address could not be served", { address, error });
      if (response.headersSent) response.destroy();
      else response.writeHead(404).end();
    }
  }

  /** A clock that is set right may leap past the cookie's end: its owner gets a new one and asks again. */
  async #turnAway(address: string, response: ServerResponse): Promise<void> {
    if (this.#admission && Date.now() > this.#admission.endsAt) this.#renewal ??= this.#admission.renew();
    if (!this.#renewal) return void response.writeHead(403).end();
    await this.#renewal;
    response.writeHead(307, { location: address }).end();
    // Others that were sent without the cookie may still be on their way.
    setTimeout(() => {
      this.#renewal = undefined;
    }, RENEWAL_HOLDS_MS).unref();
  }

  #sendsCookie(request: IncomingMessage): boolean {
    return (request.headers.cookie ?? "").split("; ").includes(`${this.cookie.name}=${this.cookie.value}`);
  }

  async #answer(
    address: string,
    pathname: string,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    response.setHeader("x-content-type-options", "nosniff");
    // The browser would look up the hosts of all links that a page shows, and so tell the network what is read.
    response.setHeader("x-dns-prefetch-control", "off");
    if (pathname === "/") return void response.writeHead(200, { "content-type": "text/html" }).end();
    const ownFile = this.#ownFileAt(address);
    if (ownFile && (await isReallyBelow(this.#pageFolder, ownFile))) {
      return sendFile(ownFile, ownHeaders(ownFile), request, response);
    }
    const handler = this.#schemes.handlerOf(address.slice(0, address.indexOf(":")));
    if (!handler) return void response.writeHead(404).end();
    const answer = await handler({ url: address, headers: request.headers as Record<string, string> });
    const headers = foreignHeaders(answer);
    if (
      mayHoldScripts(headers["content-type"]) &&
      isForDocument(request) &&
      !this.#folderPasses.isAttached(pathname)
    ) {
      const location = this.#folderPasses.attach(pathname) + new URL(address).search;
      return void response.writeHead(302, { location }).end();
    }
    await send(answer, headers, request, response);
  }

  #ownFileAt(address: string): string | undefined {
    const path = localPathOf(address);
    return path?.startsWith(this.#pageFolder) ? path : undefined;
  }
}

function localPathOf(address: string): string | undefined {
  const [, path] = /^kestrune:\/\/local\/([^?#]+)/.exec(address) ?? [];
  try {
    return path && normalize(decodeURIComponent(path));
  } catch {
    return undefined;
  }
}

async function isReallyBelow(folder: string, path: string): Promise<boolean> {
  const [realFolder, realPath] = await Promise.all([realpath(folder), realpath(path)]);
  return realPath.startsWith(join(realFolder, sep));
}

function ownHeaders(path: string): AnswerHeaders {
  // The build puts a hash of their content into the names of all files in "assets".
  const isHashed = path.includes(`${sep}assets${sep}`);
  return {
    "content-type": contentTypeOf(path),
    "cache-control": isHashed ? "max-age=31536000, immutable" : "no-cache",
  };
}

// A deleted vault's files must not live on in the browser's cache.
function foreignHeaders({ headers = {}, body }: SchemeAnswer): AnswerHeaders & { "content-type": string } {
  const given = Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]),
  );
  const type =
    given["content-type"] ?? (isFile(body) ? contentTypeOf(body.path) : "application/octet-stream");
  return {
    "cache-control": "no-store",
    ...given,
    "content-type": type,
    ...(mayHoldScripts(type) && { "content-security-policy": FOREIGN_DOCUMENT_POLICY }),
  };
}

function isForDocument(request: IncomingMessage): boolean {
  const purpose = request.headers["sec-fetch-dest"];
  return typeof purpose === "string" && ["document", "iframe", "frame", "embed", "object"].includes(purpose);
}

async function send(
  { status, body }: SchemeAnswer,
  headers: AnswerHeaders,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  if (isFile(body)) return sendFile(body.path, headers, request, response);
  response.writeHead(status, body === undefined ? {} : headers);
  if (body instanceof ReadableStream) await pipeline(Readable.from(body), response);
  else response.end(body);
}

function isFile(body: SchemeAnswer["body"]): body is { readonly path: string } {
  return typeof body === "object" && "path" in body;
}
