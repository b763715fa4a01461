import { z } from "zod";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import { DatastoreInfoSchema } from "./datastore-records.ts";

const OfVaultSchema = z.object({ vaultId: z.string().min(1) });
const OfDatastoreSchema = OfVaultSchema.extend({ id: z.int() });

const request = (channel: string, description: string) => ({ eventMap: { request: channel }, description });

export const datastoreChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(DatastoreIpcChannel.GET_DATASTORE_BY_ID, {
      ...request(DatastoreIpcChannel.GET_DATASTORE_BY_ID, "Get a datastore by its row key"),
      requestSchema: OfDatastoreSchema,
      responseSchema: DatastoreInfoSchema.nullable(),
    })
    .withDirectResponseChannel(DatastoreIpcChannel.GET_DATASTORE_BY_GUID, {
      ...request(DatastoreIpcChannel.GET_DATASTORE_BY_GUID, "Get a datastore by its GUID"),
      requestSchema: OfVaultSchema.extend({ guid: z.string() }),
      responseSchema: DatastoreInfoSchema.nullable(),
    })
    .withDirectResponseChannel(DatastoreIpcChannel.CHECK_NAME_UNIQUENESS, {
      ...request(DatastoreIpcChannel.CHECK_NAME_UNIQUENESS, "Find out whether a datastore's name is taken"),
      requestSchema: OfVaultSchema.extend({ name: z.string() }),
      responseSchema: z.object({ exists: z.boolean(), existingDatastoreId: z.int().optional() }),
    }),
);
