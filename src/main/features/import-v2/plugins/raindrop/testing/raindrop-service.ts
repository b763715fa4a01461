import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { TEST_TOKEN } from "../../../pipeline/testing/import-worker-run.ts";

interface Refusal {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>>;
}

const LISTS = { raindrops: "bookmarks", highlights: "highlights" } as const;

/** Stands in for the bookmark service, and answers as that documents it. */
export class RaindropService {
  collections: readonly object[] = [];
  childCollections: readonly object[] = [];
  bookmarks: readonly object[] = [];
  highlights: readonly object[] = [];
  /** The paths of all requests so far. */
  readonly requests: string[] = [];
  /** Called before each answer. What it returns is answered instead. */
  intercept: (path: string) => Refusal | undefined = () => undefined;
  readonly #server = createServer(({ url = "", headers }, response) => {
    const { pathname, searchParams } = new URL(url, "http://localhost");
    this.requests.push(`${pathname}${searchParams.has("page") ? `?${searchParams.get("page")}` : ""}`);
    const isKnown = headers.authorization === `Bearer ${TEST_TOKEN}`;
    const refusal = isKnown ? this.intercept(pathname) : { status: 401 };
    response.writeHead(refusal?.status ?? 200, { "Content-Type": "application/json", ...refusal?.headers });
    response.end(JSON.stringify(refusal ? { result: false } : this.#answer(pathname, searchParams)));
  });

  /** For a program that is to reach it. */
  get environment(): NodeJS.ProcessEnv {
    const { port } = this.#server.address() as AddressInfo;
    return { KESTRUNE_RAINDROP_API_URL: `http://127.0.0.1:${port}` };
  }

  /** Importers reach it from then on. Their addresses must not have been loaded before. */
  async start(): Promise<void> {
    await new Promise<void>((resolve) => this.#server.listen(0, "127.0.0.1", resolve));
    Object.assign(process.env, this.environment);
  }

  stop(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }

  #answer(path: string, params: URLSearchParams): object {
    const [, family, part] = path.split("/");
    if (family === "user") return { result: true, user: { _id: 1 } };
    if (family === "collections") {
      return { result: true, items: part === "childrens" ? this.childCollections : this.collections };
    }
    const items = this[LISTS[family as keyof typeof LISTS]];
    const [page, size] = ["page", "perpage"].map((name) => Number(params.get(name)));
    const isCounted = family === "raindrops";
    return {
      result: true,
      items: items.slice(page! * size!, (page! + 1) * size!),
      ...(isCounted && { count: items.length }),
    };
  }
}
