import { isLoopbackHost } from "../../../../../shared/models/loopback-host.ts";

/** The main part's own check, in words that help. Without an address, the usual one holds. */
export function findAddressFault(text: string): string | null {
  if (text === "") return null;
  const url = URL.parse(text);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password || /[?#]/.test(url.href)) {
    return "This is not the address of a model server. One looks like http://127.0.0.1:1234/v1.";
  }
  return isLoopbackHost(url.hostname) ? null : "Kestrune uses model servers on this computer only.";
}
