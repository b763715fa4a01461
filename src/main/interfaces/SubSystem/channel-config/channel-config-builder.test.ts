/*
 * Checks what a chain of declarations comes out as, and that an asynchronous channel without
 * events is refused.
 */
import { describe, expect, it } from "vitest";
import { buildChannelConfig } from "./build-channel-config.ts";
import { EventChannelConfigBuilder } from "./event-channel-config-builder.ts";

describe("ChannelConfigBuilder", () => {
  it("keeps the last configuration of a name, in the mode that its method says", () => {
    // Both entries for "notes:get" ask for the async mode, yet "direct" comes out, because the
    // method sets the mode over the one given. The second entry replaces the first whole.
    const config = buildChannelConfig((channels) =>
      channels
        .withIpcChannel("notes:list", { description: "plain" })
        .withDirectResponseChannel("notes:get", { responseMode: "async", description: "first" })
        .withDirectResponseChannel("notes:get", { responseMode: "async", description: "last" })
        .withAsyncResponseChannel("notes:export", { asyncEvents: ["notes:exported"] })
        .withEventChannel(
          "notes:exported",
          new EventChannelConfigBuilder().withRendererChannel("notes:done").withPriority("high").build(),
        ),
    );
    expect(config.ipcChannels).toEqual({
      "notes:list": { description: "plain" },
      "notes:get": { responseMode: "direct", description: "last" },
      "notes:export": { responseMode: "async", asyncEvents: ["notes:exported"] },
    });
    expect(config.eventChannels["notes:exported"]).toMatchObject({
      rendererChannel: "notes:done",
      priority: "high",
    });
  });

  it("refuses an asynchronous channel that reports no outcome", () => {
    // Wrapped in a function, because the error comes while the channel is being declared and
    // `toThrow` has to make the call itself.
    const declare = () =>
      buildChannelConfig((channels) =>
        channels.withAsyncResponseChannel("notes:export", { asyncEvents: [] }),
      );
    expect(declare).toThrow("Async response mode requires asyncEvents array for channel notes:export");
  });
});
