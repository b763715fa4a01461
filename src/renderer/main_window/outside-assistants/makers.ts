import type { ProviderKind } from "../../../../shared/external-agent/provider-instance.ts";
import type { CatalogModel, CatalogRuntime } from "../../../../shared/models/catalog-model.ts";
import { KEY_PAGES } from "../settings/tokens/key-pages.ts";

export interface Maker {
  /** What people call the program. */
  readonly program: string;
  /** Who gets what the program reads. */
  readonly name: string;
  /** Where the program comes from. */
  readonly page: string;
  /** What one types into a terminal to sign in. */
  readonly signIn: string;
  /** Where it stands for what a subscription may pay, if that isn't certain. */
  readonly terms?: string;
  /** Where the program can be paid by a key: how that is kept, and where people get one. */
  readonly key?: { readonly service: string; readonly secretRef: string; readonly page: string };
}

export const MAKERS: Readonly<Record<ProviderKind, Maker>> = {
  codex: {
    program: "Codex",
    name: "OpenAI",
    page: "https://developers.openai.com/codex/cli",
    signIn: "codex login",
    key: { service: "openai_api_key", secretRef: "api-token:openai_api_key", page: KEY_PAGES.openai },
  },
  claude: {
    program: "Claude Code",
    name: "Anthropic",
    page: "https://code.claude.com/docs",
    signIn: "claude auth login",
    terms: "https://code.claude.com/docs/en/legal-and-compliance",
  },
};

const BY_RUNTIME: Readonly<Partial<Record<CatalogRuntime, Maker>>> = {
  "external-codex": MAKERS.codex,
  "external-claude": MAKERS.claude,
};

/** Whose assistant it is that brings a model; nothing for all other models. */
export const findMaker = ({ runtime }: Pick<CatalogModel, "runtime">): Maker | undefined =>
  BY_RUNTIME[runtime];
