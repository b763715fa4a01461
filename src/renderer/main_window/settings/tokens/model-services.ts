/*
 * Describes the model services in the form that the token row and the add dialog work with. Both
 * tests, of the stored key and of a typed one, send the same request and get a verdict. For a
 * stored key the verdict becomes a sentence; for a typed one it becomes a trial, whose outcome
 * decides whether the key may be saved.
 */
import { SettingsLegacyIpcChannel } from "../../../../../shared/channels/settings-legacy.ts";
import type { KeyVerdict } from "../../../../../shared/models/key-verdict.ts";
import { askOlder } from "../../bridge/ask-older.ts";
import { KEY_PAGES } from "./key-pages.ts";
import type { TokenService, TokenTrial } from "./token-services.ts";

/** The services on the internet whose models work with the user's own key. */
export const MODEL_SERVICES: readonly TokenService[] = [
  modelService("openai", "OpenAI"),
  modelService("gemini", "Google", "Google Gemini"),
  modelService("anthropic", "Anthropic"),
  modelService("xai", "xAI"),
];

/**
 * The maker stands in sentences, the name labels the row. They differ only for Gemini: "Google
 * Gemini" in the list, "Google" in the texts.
 */
function modelService(id: keyof typeof KEY_PAGES, maker: string, name = maker): TokenService {
  return {
    id,
    name,
    maker,
    word: "key",
    tokenPage: KEY_PAGES[id],
    purpose: `You pay ${maker} for what you use. The test is one short question, which costs far less than a cent.`,
    loss: `Whatever uses models of ${maker} stops working until there is another one.`,
    check: async () => explainVerdict(maker, await tryKey(id)),
    tryFirst: async (key) => toTrial(maker, await tryKey(id, key)),
  };
}

/**
 * Without a token the request has no such field at all, which is how the stored key gets tested.
 */
function tryKey(service: string, token?: string): Promise<KeyVerdict> {
  return askOlder(SettingsLegacyIpcChannel.TRY_MODEL_KEY, {
    service,
    userInitiated: true,
    ...(token && { token }),
  });
}

/**
 * The record is complete by type, so a new verdict needs a sentence here before the code compiles.
 */
const EXPLANATIONS: Readonly<Record<KeyVerdict, (maker: string) => string>> = {
  accepted: (maker) => `${maker} accepts this key.`,
  "wrong-key": (maker) =>
    `${maker} doesn’t accept the key. Check that all of it was copied, or get a new one.`,
  "empty-account": (maker) =>
    `${maker} accepts the key, but your account there is used up. Add credit before you use it.`,
  "rate-limit": (maker) =>
    `${maker} accepts the key, but takes no more requests for the moment. Wait a minute before you use it.`,
  "no-connection": (maker) => `${maker} could not be reached. Check your internet connection.`,
  "provider-down": (maker) => `${maker} has trouble answering at the moment. Try again later.`,
  unclear: (maker) => `${maker} answered something that Kestrune doesn’t understand.`,
  unreadable: () => "The key can’t be decrypted any more. Change it.",
};

const explainVerdict = (maker: string, verdict: KeyVerdict): string => EXPLANATIONS[verdict](maker);

/**
 * Partial on purpose: a verdict without an entry counts as "untold" and lets the user save
 * untested. A used-up account or a rate limit still proves the key itself right.
 */
const OUTCOMES: Readonly<Partial<Record<KeyVerdict, TokenTrial["outcome"]>>> = {
  accepted: "accepted",
  "empty-account": "accepted",
  "rate-limit": "accepted",
  "wrong-key": "refused",
};

function toTrial(maker: string, verdict: KeyVerdict): TokenTrial {
  const outcome = OUTCOMES[verdict] ?? "untold";
  // "rate-limit" gives the outcome "accepted" with a remark, "no-connection" gives "untold" with
  // one. Only plain "accepted" has no remark, which the dialog reports as a success.
  return verdict === "accepted" ? { outcome } : { outcome, remark: explainVerdict(maker, verdict) };
}
