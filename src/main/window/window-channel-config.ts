/*
 * Describes the two requests through which window states are read, with schemas for what goes in
 * and what comes back. The window manager passes the result to its base class and registers a
 * handler for each channel.
 */
import { z } from "zod";
import { WindowIpcChannel } from "../../../shared/channels/window.ts";
import { buildChannelConfig } from "../interfaces/SubSystem/channel-config/build-channel-config.ts";
import { WindowStateSchema } from "./window-state.ts";

/**
 * windowId is the name a window was opened under, such as main.
 */
const WindowStateRecordSchema = WindowStateSchema.extend({ windowId: z.string() });

/** The state of an open window under its name. */
export type WindowStateRecord = z.infer<typeof WindowStateRecordSchema>;

export const windowChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(WindowIpcChannel.GET_MAIN_WINDOW_STATE, {
      description: "Get the state of one window",
      requestSchema: z.object({ windowId: z.string() }),
      responseSchema: WindowStateRecordSchema,
    })
    .withDirectResponseChannel(WindowIpcChannel.GET_ALL_WINDOWS, {
      description: "Get the state of all open windows",
      responseSchema: z.object({
        windows: z.array(WindowStateRecordSchema),
        activeWindowId: z.string().optional(),
      }),
    }),
);
