import { describe, expect, it, vi } from "vitest";
import { AuthenticationError } from "../../../core/errors/authentication-error.ts";
import { HttpError } from "../../../core/errors/http-error.ts";
import { refusal, type ServiceAnswer, startEmbeddingServices } from "../testing/embedding-services.ts";
import { createEmbeddingProvider } from "./create-embedding-provider.ts";
import { TextsLimitedError } from "./gemini-allowance.ts";

const API_KEY = "key-of-a-user-1234";

function open(name: string) {
  const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const provider = createEmbeddingProvider(name, { apiKey: API_KEY, dimensions: 3, logger });
  // Joins the calls of all four log methods into one string, to be searched for the key.
  const logged = () => JSON.stringify(Object.values(logger).flatMap(({ mock }) => mock.calls));
  return { provider, logger, logged };
}

describe.each(["gemini", "openai"])("The provider %s", (name) => {
  it("answers each text's vector, in their order", async () => {
    await using services = await startEmbeddingServices();
    const { provider } = open(name);
    await expect(provider.embedBatch(["a", "bb", "ccc"], "document")).resolves.toEqual([
      [1, 0, 0],
      [2, 0, 0],
      [3, 0, 0],
    ]);
    await expect(provider.embedQuery("dddd")).resolves.toEqual([4, 0, 0]);
    await expect(provider.validateApiKey()).resolves.toEqual({ ok: true });
    // The query and the key check each cost a request of their own, the latter with the word
    // "test".
    expect(services.requests.map(({ texts }) => texts)).toEqual([["a", "bb", "ccc"], ["dddd"], ["test"]]);
  });

  // The last column tells whether the key may still be good. A 429 or a 503 says nothing about it.
  // The 400 here counts as conclusive, but doesn't mention an API key and so stays a plain error.
  it.each<[string, ServiceAnswer, Partial<Error>, boolean]>([
    ["a wrong key", refusal(401, `Incorrect API key: ${API_KEY}`), { name: "AuthenticationError" }, false],
    ["a spent quota", refusal(429, "Quota", { "retry-after": "7" }), { name: "HttpError" }, true],
    ["a fault of the service", refusal(503, "Overloaded"), { name: "HttpError" }, true],
    ["a bad request", refusal(400, "No such model"), { name: "Error" }, false],
  ])("tells %s from other failures", async (_case, answer, error, isInconclusive) => {
    await using _ = await startEmbeddingServices(() => answer);
    const { provider, logged } = open(name);
    const failure = await provider.embedBatch(["a"], "document").catch((reason) => reason);
    expect(failure).toMatchObject(error);
    // The header counts seconds, the error milliseconds: "7" becomes 7000.
    if (answer.status === 429) expect(failure).toMatchObject({ status: 429, retryAfterMs: 7000 });
    const check = await provider.validateApiKey();
    expect(check).toEqual({
      ok: false,
      error: expect.any(String),
      ...(isInconclusive && { isInconclusive }),
      ...(answer.status === 429 && { refusal: expect.objectContaining({ retryAfterMs: 7000 }) }),
    });
    // The 401 repeats the key in its message, so this row fails as soon as the text of the service
    // gets through unchanged to an error, its stack, the check or the log.
    expect(`${failure.message} ${failure.stack} ${check.error} ${logged()}`).not.toContain(API_KEY);
  });

  it("reports a service that it can't reach, which says nothing about the key", async () => {
    const services = await startEmbeddingServices();
    const { provider } = open(name);
    // Read while the services run and set again after they have closed, so that the request goes
    // to an address where nothing answers any more.
    const address = process.env[`KESTRUNE_${name.toUpperCase()}_EMBEDDING_URL`];
    await services.close();
    vi.stubEnv(`KESTRUNE_${name.toUpperCase()}_EMBEDDING_URL`, address);
    await expect(provider.validateApiKey()).resolves.toMatchObject({ ok: false, isInconclusive: true });
    const failure = await provider.embedBatch(["a"], "document").catch((error) => error);
    // Without an answer there is no status, and callers must not take the failure for a reply of
    // the service.
    expect(failure).not.toBeInstanceOf(HttpError);
    vi.unstubAllEnvs();
  });
});

describe("Gemini", () => {
  it("is told what the texts are for, and gets no more of them at once than it takes", async () => {
    await using services = await startEmbeddingServices();
    const { provider } = open("gemini");
    const texts = Array.from({ length: 250 }, (_, index) => "x".repeat(index + 1));
    const vectors = await provider.embedBatch(texts, "document");
    // The texts are 1 to 250 characters long, no two alike, so equal lengths prove that the order
    // survives the split into 100, 100 and 50.
    expect(vectors.map(([length]) => length)).toEqual(texts.map(({ length }) => length));
    expect(services.requests.map((request) => request.texts.length)).toEqual([100, 100, 50]);
    await provider.embedQuery("a");
    // In a batch the purpose stands in each entry of `requests`; for a single query, as checked
    // below, it stands at the top of the body.
    expect(services.requests[0]!.body.requests).toContainEqual(
      expect.objectContaining({ taskType: "RETRIEVAL_DOCUMENT", outputDimensionality: 3 }),
    );
    expect(services.requests.at(-1)!.body).toMatchObject({ taskType: "RETRIEVAL_QUERY" });
  });

  it("may answer without vectors", async () => {
    // The first answer has no list at all and yields no vectors. The second has an entry without
    // values, which becomes an empty vector, so that the other one keeps its place.
    await using _ = await startEmbeddingServices((_request, position) => ({
      body: position === 0 ? {} : { embeddings: [{}, { values: [1, 2, 3] }] },
    }));
    const { provider } = open("gemini");
    await expect(provider.embedBatch(["a", "b"], "document")).resolves.toEqual([]);
    await expect(provider.embedBatch(["a", "b"], "document")).resolves.toEqual([[], [1, 2, 3]]);
  });

  it("names the time to wait in its answer", async () => {
    // The delay is found although another detail comes before it, and is rounded up to whole
    // seconds: 36.2 s becomes 37, or 37,000 ms.
    const details = [{ "@type": "QuotaFailure" }, { "@type": "RetryInfo", retryDelay: "36.2s" }];
    const body = { error: { code: 429, message: "Quota", status: "RESOURCE_EXHAUSTED", details } };
    await using _ = await startEmbeddingServices(() => ({ status: 429, body }));
    const { provider } = open("gemini");
    await expect(provider.embedBatch(["a"], "document")).rejects.toMatchObject({ retryAfterMs: 37_000 });
    await expect(provider.embedQuery("a")).rejects.toThrow(TextsLimitedError);
  });

  it("calls a wrong key a bad request", async () => {
    // The status alone would make this a plain error; the words "API key" in the message make the
    // difference.
    await using _ = await startEmbeddingServices(() => refusal(400, "API key not valid. Pass a valid one."));
    await expect(open("gemini").provider.embedQuery("a")).rejects.toThrow(AuthenticationError);
  });
});

describe("OpenAI", () => {
  it("gets long texts cut, encoded data too, and many of them in several requests", async () => {
    await using services = await startEmbeddingServices();
    const { provider, logger } = open("openai");
    // 50,000 characters of plain words and 40,000 of encoded data. The latter has fewer characters
    // to a token, so it must be cut as well although it is shorter.
    const long = "word ".repeat(10_000);
    const encoded = "q7Zx".repeat(10_000);
    await provider.embedBatch([long, "short", encoded], "document");
    const [first, short, last] = services.requests[0]!.texts;
    expect(long.startsWith(first!)).toBe(true);
    expect(first!.length).toBeGreaterThan(8000 * 5);
    expect(short).toBe("short");
    expect(last!.length).toBeLessThan(encoded.length);
    expect(logger.info).toHaveBeenCalledWith("Truncated oversized inputs", {
      truncatedCount: 2,
      maxTokens: 8191,
    });

    // Texts of 8000 words pass uncut, as the check above on more than 8000 * 5 characters shows.
    // The first 37 make 296,000 words; one more would make 304,000.
    const many = Array.from({ length: 40 }, () => "word ".repeat(8000));
    await expect(provider.embedBatch(many, "document")).resolves.toHaveLength(40);
    expect(services.requests.slice(1).map(({ texts }) => texts.length)).toEqual([37, 3]);
  });

  // Only one text is halved, rounded down, and the whole batch is sent again: index 1 turns "bbb"
  // into "b". Where no index is named, the first of the equally long texts is taken, so "bbbb"
  // becomes "bb". An index outside the batch leads to no second request.
  it.each<[string, string, string[], (string[] | undefined)[]]>([
    ["the one it names", "Invalid 'input[1]': maximum input length", ["aaaa", "bbb"], [["aaaa", "b"]]],
    [
      "else the longest",
      "This model's maximum context length is 5",
      ["a", "bbbb", "cccc"],
      [["a", "bb", "cccc"]],
    ],
    ["none that doesn't exist", "Invalid 'input[7]': maximum context length", ["aaaa"], []],
  ])("has a text halved that it finds too long: %s", async (_case, message, texts, retried) => {
    // Only the first request is refused; undefined leaves the others to the usual answer.
    await using services = await startEmbeddingServices((_request, position) =>
      position === 0 ? refusal(400, message) : undefined,
    );
    const { provider, logger } = open("openai");
    const outcome = await provider.embedBatch(texts, "document").catch((error) => error);
    expect(services.requests.slice(1).map((request) => request.texts)).toEqual(retried);
    if (retried.length > 0) expect(outcome).toHaveLength(texts.length);
    else expect(logger.error).toHaveBeenCalledWith("embedBatch failed after retries", expect.anything());
  });

  it("has a text halved five times at most", async () => {
    await using services = await startEmbeddingServices(() => refusal(400, "maximum context length"));
    await expect(open("openai").provider.embedBatch(["x".repeat(64)], "document")).rejects.toThrow("maximum");
    // The first request and five halvings make six requests, from 64 characters down to 2; then
    // the refusal reaches the caller.
    expect(services.requests.map(({ texts }) => texts[0]!.length)).toEqual([64, 32, 16, 8, 4, 2]);
  });
});

// The third row lacks both the path and the pool, which shows that the path is checked first.
it.each([
  ["gemini", {}, "Gemini provider requires an API key"],
  ["openai", {}, "OpenAI provider requires an API key"],
  ["local-llama", {}, "Local-llama provider requires modelPath"],
  ["local-llama", { modelPath: "/m.gguf" }, "Local-llama provider requires workerPool"],
  ["cohere", {}, "Unknown embedding provider: 'cohere'. Valid providers: gemini, openai, local-llama"],
])("The provider %s can't be built from %o", (name, options, message) => {
  expect(() => createEmbeddingProvider(name, options)).toThrow(message);
});
