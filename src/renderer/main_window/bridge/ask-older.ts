import { ask } from "./ask.ts";
import { RequestError } from "./request-error.ts";

interface OlderAnswer<Data> {
  readonly status: string;
  readonly message?: string;
  readonly data: Data;
}

/** For the older channels whose answer says by its status whether it worked: what didn't is a `RequestError`. */
export async function askOlder<Data>(channel: string, payload?: unknown): Promise<Data> {
  const { status, message, data } = await ask<OlderAnswer<Data>>(channel, payload);
  if (status === "error") throw new RequestError(channel, message ?? "");
  return data;
}
