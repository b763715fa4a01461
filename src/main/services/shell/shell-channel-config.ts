import { z } from "zod";
import { ShellIpcChannel } from "../../../../shared/channels/shell.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import { ShellTargetSchema } from "./shell-target.ts";

export const TargetRequestSchema = z.object({ target: ShellTargetSchema });
export const UrlRequestSchema = z.object({ url: z.string() });
export const OutcomeSchema = z.object({ success: z.boolean(), error: z.string().optional() });
export const OpenResponseSchema = OutcomeSchema.extend({ method: z.string().optional() });

export type OpenResponse = z.infer<typeof OpenResponseSchema>;

export const shellChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(ShellIpcChannel.OPEN_FILE, {
      requestSchema: TargetRequestSchema,
      responseSchema: OpenResponseSchema,
      description: "Open a file with its default application",
    })
    .withDirectResponseChannel(ShellIpcChannel.OPEN_FOLDER, {
      requestSchema: TargetRequestSchema,
      responseSchema: OpenResponseSchema,
      description: "Open a folder in the file manager",
    })
    .withDirectResponseChannel(ShellIpcChannel.REVEAL, {
      requestSchema: TargetRequestSchema,
      responseSchema: OutcomeSchema,
      description: "Show a file or folder in the file manager",
    })
    .withDirectResponseChannel(ShellIpcChannel.OPEN_URL, {
      requestSchema: UrlRequestSchema,
      responseSchema: OutcomeSchema,
      description: "Open an address in the default browser",
    })
    .withDirectResponseChannel(ShellIpcChannel.OPEN_LOG_DIRECTORY, {
      responseSchema: OpenResponseSchema,
      description: "Open the folder of the log files",
    }),
);
