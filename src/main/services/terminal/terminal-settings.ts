import type { TerminalSetupState } from "../../../../shared/terminal/terminal-state.ts";
import type { SecretStore } from "../secrets/secret-store.ts";
import type { SettingsService } from "../settings/settings-service.ts";
import type { BotIdentity } from "./terminal-external-deps.ts";

const TOKEN_SCOPE = "terminal:telegram-bot";
const OWN_SETTINGS = [
  "telegramOwnerUserId",
  "telegramOwnerChatId",
  "telegramBotLinkedAt",
  "telegramBotIdentity",
  "telegramLocalModel",
] as const;

type TerminalSetting = (typeof OWN_SETTINGS)[number] | "terminalSetupState";

export interface TerminalSettingsParts {
  readonly settings: Pick<SettingsService, "getSettings" | "saveSettings">;
  readonly secrets: Pick<SecretStore, "fetchSecret" | "saveSecret" | "deleteSecret" | "hasSecret">;
  readonly onChange: (key: string, value: unknown) => void;
}

/** Keeps what belongs to the chat bot: its token among the secrets, all else in the settings. */
export class TerminalSettings {
  readonly #parts: TerminalSettingsParts;

  constructor(parts: TerminalSettingsParts) {
    this.#parts = parts;
  }

  readonly getToken = (): Promise<string | null> => this.#parts.secrets.fetchSecret(TOKEN_SCOPE);

  readonly setToken = (token: string): Promise<void> => this.#parts.secrets.saveSecret(TOKEN_SCOPE, token);

  readonly deleteToken = (): void => {
    const { secrets } = this.#parts;
    secrets.deleteSecret(TOKEN_SCOPE);
    if (secrets.hasSecret(TOKEN_SCOPE)) throw new Error("The bot's token could not be deleted");
  };

  readonly getSetupState = (): TerminalSetupState =>
    (this.#read("terminalSetupState") as TerminalSetupState | null) ?? "unconfigured";

  readonly setSetupState = (state: TerminalSetupState): void => this.#save("terminalSetupState", state);

  readonly getOwnerUserId = (): number | null => this.#read("telegramOwnerUserId") as number | null;

  readonly setOwnership = (userId: number, chatId: string): void => {
    this.#save("telegramOwnerUserId", userId);
    this.#save("telegramOwnerChatId", chatId);
    this.#save("telegramBotLinkedAt", Date.now());
  };

  readonly getBotIdentity = (): BotIdentity | null => this.#read("telegramBotIdentity") as BotIdentity | null;

  readonly setBotIdentity = (identity: BotIdentity): void => this.#save("telegramBotIdentity", identity);

  /** The model on this computer with which conversations begin. */
  readonly getLocalModel = (): string | null => this.#read("telegramLocalModel") as string | null;

  readonly setLocalModel = (modelId: string | null): void => {
    if (modelId !== this.getLocalModel()) this.#save("telegramLocalModel", modelId);
  };

  readonly clearTerminalSettings = (): void => {
    for (const key of OWN_SETTINGS) this.#save(key, null);
  };

  #read(key: TerminalSetting): unknown {
    return this.#parts.settings.getSettings(key);
  }

  #save(key: TerminalSetting, value: unknown): void {
    if (!this.#parts.settings.saveSettings(key, value)) throw new Error(`"${key}" could not be saved`);
    this.#parts.onChange(key, value);
  }
}
