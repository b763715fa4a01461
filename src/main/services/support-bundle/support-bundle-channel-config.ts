import { z } from "zod";
import {
  SupportBundleEventType,
  SupportBundleIpcChannel,
} from "../../../../shared/channels/support-bundle.ts";
import {
  ApproveBundleRequestSchema,
  type BundleFileContent,
  type BundleProgress,
  type CancelBundleAnswer,
  CancelBundleRequestSchema,
  type CreateBundleAnswer,
  CreateBundleRequestSchema,
  ReadBundleFileRequestSchema,
} from "../../../../shared/support-bundle/support-bundle.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

export const createSupportBundleChannelConfig = () =>
  buildChannelConfig((channels) => {
    for (const type of Object.values(SupportBundleEventType)) {
      channels.withEventChannel(type, { rendererChannel: type });
    }
    return channels
      .withDirectResponseChannel(SupportBundleIpcChannel.CREATE_BUNDLE, {
        requestSchema: CreateBundleRequestSchema,
        responseSchema: z.custom<CreateBundleAnswer>(),
        description: "Create a support bundle and save it where the user chooses",
      })
      .withDirectResponseChannel(SupportBundleIpcChannel.CANCEL_BUNDLE, {
        requestSchema: CancelBundleRequestSchema,
        responseSchema: z.custom<CancelBundleAnswer>(),
        description: "Stop the support bundle under way",
      })
      .withDirectResponseChannel(SupportBundleIpcChannel.GET_PROGRESS, {
        description: "How far the support bundle under way is",
        responseSchema: z.custom<BundleProgress | null>(),
      })
      .withDirectResponseChannel(SupportBundleIpcChannel.READ_FILE, {
        requestSchema: ReadBundleFileRequestSchema,
        responseSchema: z.custom<BundleFileContent>(),
        description: "Read a file of a packed support bundle",
      })
      .withDirectResponseChannel(SupportBundleIpcChannel.APPROVE_CONTENTS, {
        requestSchema: ApproveBundleRequestSchema,
        responseSchema: z.void(),
        description: "Save a packed support bundle, without some of its files",
      });
  });
