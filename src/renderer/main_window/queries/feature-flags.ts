/*
 * Keeps the feature flags in a store that starts with the bridge's initial ones and, once
 * `followFeatureFlags` was called, takes those pushed later.
 */
import { type FlagsChangedMessage, SettingsRendererChannel } from "../../../../shared/channels/settings.ts";
import type { FeatureFlags } from "../../../../shared/settings/feature-flags.ts";
import { bridge } from "../bridge/bridge.ts";
import { Store } from "../bridge/store.ts";

const initial = bridge.initialFlags();

/** Which features are on for the user. */
export const featureFlags = new Store(initial.flags as FeatureFlags);

export function followFeatureFlags(): void {
  bridge.on<FlagsChangedMessage>(SettingsRendererChannel.FLAGS_CHANGED, ({ userId, flags }) => {
    // Without an initial user id the message's own is compared with itself, so every change is
    // accepted.
    if (userId === (initial.userId ?? userId)) featureFlags.set(flags);
  });
}
