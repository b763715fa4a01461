import { z } from "zod";
import type { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { toVaultId } from "../../../database/vault-names.ts";

const MarkerSchema = z.object({
  vaultId: z.string(),
  fromModelKey: z.string(),
  toModelKey: z.string(),
  /** Milliseconds since the Unix epoch. */
  startedAt: z.number(),
});

/** Says that a vault is on its way to another model, from the first step to the last. */
export type EmbeddingSwitchMarker = z.infer<typeof MarkerSchema>;

type Preferences = Pick<SettingsStorage, "getUserSettings" | "updateUserSettings">;

export async function readSwitchMarker(
  settings: Preferences,
  userId: string,
  vaultId: string,
): Promise<EmbeddingSwitchMarker | undefined> {
  const stored = await settings.getUserSettings(userId);
  return MarkerSchema.safeParse(stored?.preferences[keyOf(vaultId)]).data;
}

export async function writeSwitchMarker(
  settings: Preferences,
  userId: string,
  marker: EmbeddingSwitchMarker,
): Promise<void> {
  await settings.updateUserSettings(userId, { preferences: { [keyOf(marker.vaultId)]: marker } });
}

export async function clearSwitchMarker(
  settings: Preferences,
  userId: string,
  vaultId: string,
): Promise<void> {
  await settings.updateUserSettings(userId, { preferences: { [keyOf(vaultId)]: null } });
}

function keyOf(vaultId: string): string {
  return `embedding-switch:${toVaultId(vaultId)}`;
}
