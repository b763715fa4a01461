import type { SettingsStorage } from "../../../database/storage/settings-storage.ts";

export interface LeftOutParts {
  readonly getSettingsStorage: () =>
    | Pick<SettingsStorage, "getUserSettings" | "updateUserSettings">
    | undefined;
  readonly getUserId: () => string | null;
}

/** Under which the user's preferences list them. */
export const LEFT_OUT_PREFERENCE = "embedding-left-out";

/** The datastores that the user doesn't want to be embedded, by guid: also a vault that is rebuilt keeps to it. */
export class LeftOutDatastores {
  readonly #parts: LeftOutParts;

  constructor(parts: LeftOutParts) {
    this.#parts = parts;
  }

  async list(): Promise<ReadonlySet<string>> {
    const userId = this.#parts.getUserId();
    const settings = userId ? await this.#parts.getSettingsStorage()?.getUserSettings(userId) : undefined;
    const guids = settings?.preferences[LEFT_OUT_PREFERENCE];
    return new Set(Array.isArray(guids) ? guids.map(String) : []);
  }

  async change(datastoreGuid: string, isLeftOut: boolean): Promise<void> {
    const userId = this.#parts.getUserId();
    const storage = this.#parts.getSettingsStorage();
    if (!userId || !storage) throw new Error("Nobody has signed in");
    const guids = new Set(await this.list());
    if (isLeftOut) guids.add(datastoreGuid);
    else guids.delete(datastoreGuid);
    await storage.updateUserSettings(userId, { preferences: { [LEFT_OUT_PREFERENCE]: [...guids] } });
  }
}
