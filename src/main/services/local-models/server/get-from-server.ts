export interface ServerAccess {
  /** As `normalizeLocalServerBaseUrl` gives it. */
  readonly baseUrl: string;
  readonly apiKey?: string | undefined;
  readonly timeoutMs: number;
  readonly fetch?: typeof fetch;
}

export interface ServerAnswer {
  readonly ok: boolean;
  readonly status: number;
  readonly text: string;
}

export async function getFromServer(
  url: string,
  { apiKey, timeoutMs, fetch: send = fetch }: ServerAccess,
): Promise<ServerAnswer> {
  const response = await send(url, {
    headers: { Accept: "application/json", ...authorize(apiKey) },
    signal: AbortSignal.timeout(timeoutMs),
  });
  return { ok: response.ok, status: response.status, text: await response.text() };
}

/** What LM Studio and Ollama tell beside the interface that all servers have. */
export const getOwnList = (path: string, server: ServerAccess): Promise<ServerAnswer> =>
  getFromServer(`${server.baseUrl.replace(/\/v1$/, "")}${path}`, server);

export const authorize = (apiKey: string | undefined): Readonly<Record<string, string>> =>
  apiKey ? { Authorization: `Bearer ${apiKey}` } : {};
