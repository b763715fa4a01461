import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { TEST_TOKEN } from "./import-worker-run.ts";

interface Refusal {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>>;
}

/** Stands in for a web service from which importers fetch. */
export abstract class TestService {
  /** The paths of all requests so far, with what was asked for. */
  readonly requests: string[] = [];
  /** Called before each answer. What it returns is answered instead. */
  intercept: (request: string) => Refusal | undefined = () => undefined;
  /** Holds its address for programs that are to reach it. */
  protected abstract readonly variable: string;
  protected abstract readonly tokenScheme: "Bearer" | "Token";
  readonly #server = createServer(({ url = "", headers }, response) => {
    const { pathname, searchParams } = new URL(url, "http://localhost");
    const request = this.describe(pathname, searchParams);
    this.requests.push(request);
    const isKnown = headers.authorization === `${this.tokenScheme} ${TEST_TOKEN}`;
    const refusal = isKnown ? this.intercept(request) : { status: 401 };
    const answer = refusal ? undefined : this.answer(pathname, searchParams);
    const status = refusal?.status ?? (answer ? 200 : 204);
    response.writeHead(status, { "Content-Type": "application/json", ...refusal?.headers });
    response.end(answer && JSON.stringify(answer));
  });

  /** Nothing where there is only to say that all is well. */
  protected abstract answer(path: string, params: URLSearchParams): object | undefined;

  protected describe(path: string, params: URLSearchParams): string {
    return params.size > 0 ? `${path}?${params}` : path;
  }

  /** For a program that is to reach it. */
  get environment(): NodeJS.ProcessEnv {
    const { port } = this.#server.address() as AddressInfo;
    return { [this.variable]: `http://127.0.0.1:${port}` };
  }

  /** Importers reach it from then on. Their addresses must not have been loaded before. */
  async start(): Promise<void> {
    await new Promise<void>((resolve) => this.#server.listen(0, "127.0.0.1", resolve));
    Object.assign(process.env, this.environment);
  }

  stop(): undefined {
    this.#server.close();
    this.#server.closeAllConnections();
  }
}
