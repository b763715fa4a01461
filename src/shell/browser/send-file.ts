import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import { parseByteRange } from "./byte-range.ts";

export type AnswerHeaders = Readonly<Record<string, string>>;

/** Answers with a file, or with the part that the request asks for. Rejects when there is no such file. */
export async function sendFile(
  path: string,
  headers: AnswerHeaders,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const entry = await stat(path);
  if (!entry.isFile()) throw new Error(`"${path}" is not a file.`);
  const { size, mtimeMs } = entry;
  const version = `"${size.toString(36)}-${Math.trunc(mtimeMs).toString(36)}"`;
  for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
  response.setHeader("accept-ranges", "bytes").setHeader("etag", version);
  if (request.headers["if-none-match"] === version) return void response.writeHead(304).end();

  const isOutdatedPart = (request.headers["if-range"] ?? version) !== version;
  const range = isOutdatedPart ? undefined : parseByteRange(request.headers.range, size);
  if (range === "unsatisfiable") {
    return void response.writeHead(416, { "content-range": `bytes */${size}` }).end();
  }
  if (range) response.setHeader("content-range", `bytes ${range.start}-${range.end}/${size}`);
  const { start, end } = range ?? { start: 0, end: size - 1 };
  response.writeHead(range ? 206 : 200, { "content-length": end - start + 1 });
  if (request.method === "HEAD" || size === 0) return void response.end();
  await pipeline(createReadStream(path, { start, end }), response);
}
