import { SettingsLegacyIpcChannel } from "../../../../../shared/channels/settings-legacy.ts";
import { askOlder } from "../../bridge/ask-older.ts";

/** An outside service that takes a token from whoever speaks for the user. */
export interface TokenService {
  /** As the main part knows it. */
  readonly id: string;
  readonly name: string;
  /** Who gets the token. */
  readonly maker: string;
  /** What the service calls it. */
  readonly word: "token" | "key";
  /** Where the user gets the token. */
  readonly tokenPage: string;
  /** What it is for. */
  readonly purpose: string;
  /** What no longer works without it. */
  readonly loss: string;
  /** Asks the service about the stored token. */
  readonly check: () => Promise<string>;
  /** Asks it about one that isn't stored yet. */
  readonly tryFirst?: (token: string) => Promise<TokenTrial>;
}

export interface TokenTrial {
  /** "untold": nobody could say. */
  readonly outcome: "accepted" | "refused" | "untold";
  /** What there is to say about it beside a plain success. */
  readonly remark?: string;
}

export const TOKEN_SERVICES: readonly TokenService[] = [
  {
    id: "readwise",
    name: "Readwise",
    maker: "Readwise",
    word: "token",
    tokenPage: "https://readwise.io/access_token",
    purpose: "It lets Kestrune read your records there.",
    loss: "Kestrune can’t reach Readwise without it. What you have imported stays.",
    check: () => verify("readwise", "Readwise"),
  },
  {
    id: "raindrop",
    name: "Raindrop",
    maker: "Raindrop",
    word: "token",
    tokenPage: "https://app.raindrop.io/settings/integrations",
    purpose:
      "It lets Kestrune read your bookmarks there. In Raindrop’s settings, under Integrations, create an app, open it, and create its test token.",
    loss: "Kestrune can’t reach Raindrop without it. What you have imported stays.",
    check: () => verify("raindrop", "Raindrop"),
  },
];

async function verify(service: string, name: string): Promise<string> {
  const verdict = await askOlder(SettingsLegacyIpcChannel.VERIFY_REMOTE_TOKEN, {
    service,
    userInitiated: true,
  });
  return verdict.valid ? `${name} accepts this token.` : explainVerdict(name, verdict.error ?? "");
}

const VERDICTS: readonly (readonly [RegExp, (name: string) => string])[] = [
  [/^Token is invalid/, (name) => `${name} doesn’t accept this token any more. Change it.`],
  [
    /^(Network error|Verification timed out|Service is unavailable)/,
    (name) => `${name} can’t answer just now. Try again later.`,
  ],
  [/^No token found/, () => "It can’t be decrypted any more. Change it."],
];

function explainVerdict(name: string, error: string): string {
  const explain = VERDICTS.find(([pattern]) => pattern.test(error))?.[1];
  return explain?.(name) ?? "It could not be tested.";
}
