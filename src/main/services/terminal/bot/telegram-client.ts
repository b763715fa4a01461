import type { ApiClientOptions } from "grammy";

/** The options of every bot and client that speaks with Telegram. */
export const TerminalBotClientConfig = {
  baseFetchConfig: {},
  fetch: withNativeAbortSignal(fetch),
} as unknown as ApiClientOptions;

// The client's abort signals are of a class of its own, which the native fetch refuses: a native one follows them.
function withNativeAbortSignal(send: typeof fetch): typeof fetch {
  return async (address, init = {}) => {
    const { signal } = init;
    const controller = new AbortController();
    const abort = () => controller.abort();
    if (signal?.aborted) abort();
    signal?.addEventListener("abort", abort, { once: true });
    return send(address, { ...init, signal: controller.signal });
  };
}
