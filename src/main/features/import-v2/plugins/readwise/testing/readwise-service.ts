import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { TEST_TOKEN } from "../../../pipeline/testing/import-worker-run.ts";

interface Refusal {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>>;
}

/** Stands in for the reading service, and answers as that documents it. */
export class ReadwiseService {
  /** Each with its highlights. */
  books: readonly object[] = [];
  documents: readonly object[] = [];
  pageSize = 2;
  /** The paths of all requests so far, with what was asked for. */
  readonly requests: string[] = [];
  /** Called before each answer. What it returns is answered instead. */
  intercept: (request: string) => Refusal | undefined = () => undefined;
  readonly #server = createServer(({ url = "", headers }, response) => {
    const { pathname, searchParams } = new URL(url, "http://localhost");
    const request = `${pathname}${searchParams.size > 0 ? `?${searchParams}` : ""}`;
    this.requests.push(request);
    const isKnown = headers.authorization === `Token ${TEST_TOKEN}`;
    const refusal = isKnown ? this.intercept(request) : { status: 401 };
    const isTokenCheck = pathname === "/api/v2/auth/";
    const status = refusal?.status ?? (isTokenCheck ? 204 : 200);
    response.writeHead(status, { "Content-Type": "application/json", ...refusal?.headers });
    response.end(refusal || isTokenCheck ? "" : JSON.stringify(this.#answer(pathname, searchParams)));
  });

  /** For a program that is to reach it. */
  get environment(): NodeJS.ProcessEnv {
    const { port } = this.#server.address() as AddressInfo;
    return { KESTRUNE_READWISE_API_URL: `http://127.0.0.1:${port}` };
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
    const items = path === "/api/v3/list/" ? this.documents : this.books;
    const start = Number(params.get("pageCursor"));
    const end = start + this.pageSize;
    return {
      count: items.length,
      nextPageCursor: end < items.length ? String(end) : null,
      results: items.slice(start, end),
    };
  }
}
