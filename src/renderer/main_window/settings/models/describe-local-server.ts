/*
 * Turns what is known of the model server into one sentence for the settings page. The switch
 * counts first, then a missing answer, then a server that can be reached; only after these is the
 * error text read.
 */
import type { LocalServerReachabilityWire } from "../../../../../shared/models/local-server-state.ts";
import { countOf } from "../../formats/numbers.ts";

/** What to do about a server that can't be used. The first reason that fits tells it. */
const TROUBLES: readonly (readonly [RegExp, (address: string) => string])[] = [
  [
    /returned no (loaded|chat-like) models/,
    (address) => `The one at ${address} has no model that can chat. Load one there, then look again.`,
  ],
  [/HTTP 40[13]/, (address) => `The one at ${address} wants a key that Kestrune doesn’t have.`],
  [
    /HTTP \d|invalid JSON/,
    (address) =>
      `What answers at ${address} is no model server, or one of a kind that Kestrune doesn’t know.`,
  ],
];

/** How it is with the model server: none given while it is looked for. */
export function describeLocalServer(
  isOn: boolean,
  server: LocalServerReachabilityWire | null | undefined,
): string {
  if (!isOn) return "Kestrune doesn’t look for one, such as LM Studio.";
  if (!server) return "Looking for it";
  const { reachable, modelIds, cloudModelIds, baseUrl, error = "" } = server;
  const address = hostOf(baseUrl);
  if (reachable) {
    const leaving = cloudModelIds && ` What you ask ${nameModels(cloudModelIds)} goes to Ollama’s cloud.`;
    return `Found at ${address}, with ${nameModels(modelIds)}.${leaving ?? ""}`;
  }
  // The order of the patterns counts: “HTTP 401” fits the second and the third, and the second
  // wins. An error that fits none, the empty one included, gets the sentence below.
  const explain = TROUBLES.find(([pattern]) => pattern.test(error))?.[1];
  return (
    explain?.(address) ??
    `None answers at ${address}. Start one, such as the one of LM Studio, then look again.`
  );
}

const hostOf = (address = ""): string => URL.parse(address)?.host ?? "its address";

/**
 * Names only the first: of three ids, two are counted as more.
 */
function nameModels([first = "", ...others]: readonly string[]): string {
  return others.length === 0 ? first : `${first} and ${countOf(others.length, "more model")}`;
}
