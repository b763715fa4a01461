/*
 * Runs an HTTP server on this machine that answers embedding requests in the form of Gemini or
 * OpenAI, told apart by the start of the path. Starting it points both service URLs in the
 * environment at it. Each request is parsed, recorded and its texts filed by hash, and then
 * answered by the caller's function or, where that returns undefined, with computed vectors. The
 * map of sent texts is shared by the whole module and lets readVectors in open-embedded-vault.ts
 * turn stored hashes back into texts.
 */
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { vi } from "vitest";
import { shortContentHash } from "../../vectors/semantic/short-content-hash.ts";

export interface ServiceRequest {
  readonly path: string;
  readonly headers: IncomingMessage["headers"];
  readonly texts: readonly string[];
  readonly body: Record<string, unknown>;
}

export interface ServiceAnswer {
  readonly status?: number;
  readonly headers?: Record<string, string>;
  readonly body: unknown;
}

/**
 * The position is the request's index in requests, counted over both services together, so the
 * first one gets 0. Returning undefined leaves the request to the usual answer.
 */
type Answering = (request: ServiceRequest, position: number) => ServiceAnswer | undefined;

/** All that were ever sent, by their hash. */
export const sentTexts = new Map<string, string>();

/**
 * Stands in for both services on the internet, in the form in which each of them speaks. A text's vector is its length
 * followed by zeros.
 */
export async function startEmbeddingServices(answerOtherwise: Answering = () => undefined) {
  const requests: ServiceRequest[] = [];
  const server = createServer(async (incoming, response) => {
    const body = (await json(incoming)) as Record<string, unknown>;
    const path = incoming.url ?? "";
    const request = { path, headers: incoming.headers, texts: textsOf(path, body), body };
    requests.push(request);
    for (const text of request.texts) sentTexts.set(shortContentHash(text), text);
    const answer = answerOtherwise(request, requests.length - 1) ?? { body: embed(request) };
    response.writeHead(answer.status ?? 200, { "content-type": "application/json", ...answer.headers });
    response.end(JSON.stringify(answer.body));
  });
  // Port 0 has the system pick a free port, so the address can be read only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  vi.stubEnv("KESTRUNE_GEMINI_EMBEDDING_URL", `${address}/gemini`);
  vi.stubEnv("KESTRUNE_OPENAI_EMBEDDING_URL", `${address}/openai`);
  const close = async () => {
    vi.unstubAllEnvs();
    // close() waits for open connections to end, so a client that keeps one alive would hold up
    // the test.
    server.closeAllConnections();
    await new Promise((resolve) => server.close(resolve));
  };
  return { requests, close, [Symbol.asyncDispose]: close };
}

/** How both services tell of a failure. */
export function refusal(
  status: number,
  message: string,
  headers: Record<string, string> = {},
): ServiceAnswer {
  return { status, headers, body: { error: { code: status, message, status: "FAILED", type: "failed" } } };
}

/**
 * For "bread" and 3 dimensions this gives [5, 0, 0]. An empty text gives nothing but zeros, which
 * tryEmbeddingModel takes for an unusable model.
 */
function vectorOf(text: string, dimensions: number): number[] {
  return [text.length, ...Array<number>(dimensions - 1).fill(0)];
}

interface GeminiPart {
  readonly content: { readonly parts: readonly { readonly text: string }[] };
  readonly outputDimensionality: number;
}

/**
 * A batch has its parts under requests; a single request is itself the part, so it is wrapped to
 * let both be read alike.
 */
function geminiParts(body: Record<string, unknown>): GeminiPart[] {
  return (body.requests ?? [body]) as GeminiPart[];
}

function textsOf(path: string, body: Record<string, unknown>): string[] {
  if (path.startsWith("/openai")) return body.input as string[];
  return geminiParts(body).map(({ content }) => content.parts[0]!.text);
}

function embed({ path, texts, body }: ServiceRequest): unknown {
  if (path.startsWith("/openai")) {
    const data = texts.map((text, index) => ({
      object: "embedding",
      index,
      embedding: vectorOf(text, body.dimensions as number),
    }));
    // The service promises no order.
    return { object: "list", model: body.model, data: data.reverse(), usage: { prompt_tokens: 1 } };
  }
  const vectors = geminiParts(body).map(({ outputDimensionality }, index) => ({
    values: vectorOf(texts[index]!, outputDimensionality),
  }));
  // The single form expects one vector under embedding, the batch form a list under embeddings.
  return path.endsWith(":embedContent") ? { embedding: vectors[0] } : { embeddings: vectors };
}
