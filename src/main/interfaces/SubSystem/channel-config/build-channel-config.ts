/*
 * Hands a fresh builder to the callback and builds from the one it returns, so the channel types
 * gathered along the chain reach the caller.
 */
import { ChannelConfigBuilder } from "./channel-config-builder.ts";
import type { SubsystemChannelConfig } from "./subsystem-channel-config.ts";

/**
 * Declares a subsystem's channels:
 * `buildChannelConfig((channels) => channels.withDirectResponseChannel("notes:get", { requestSchema }))`.
 */
export function buildChannelConfig<IpcChannels>(
  declare: (channels: ChannelConfigBuilder) => ChannelConfigBuilder<IpcChannels>,
): SubsystemChannelConfig<IpcChannels> {
  return declare(new ChannelConfigBuilder()).build();
}
