import { ChannelConfigBuilder } from "./channel-config-builder.ts";
import type { SubsystemChannelConfig } from "./subsystem-channel-config.ts";

/**
 * Declares a subsystem's channels:
 * `buildChannelConfig((channels) => channels.withDirectResponseChannel("notes:get", { requestSchema }))`.
 */
export function buildChannelConfig<Requests>(
  declare: (channels: ChannelConfigBuilder) => ChannelConfigBuilder<Requests>,
): SubsystemChannelConfig<Requests> {
  return declare(new ChannelConfigBuilder()).build();
}
