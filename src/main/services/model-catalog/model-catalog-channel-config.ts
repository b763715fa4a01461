/*
 * Lays down what may pass between the window and the model catalogue: a schema for each request
 * and answer, and one event. The subsystem hands this configuration to its base class, and its
 * handlers work on requests of these shapes. Changes of a user's choices answer with the whole
 * curation as it stands afterwards, so the caller needn't read it again.
 */
import { z } from "zod";
import {
  ModelCatalogEventType,
  ModelCatalogIpcChannel,
  ModelCatalogRendererChannel,
} from "../../../../shared/channels/model-catalog.ts";
import { CatalogModelSchema } from "../../../../shared/models/catalog-model.ts";
import {
  CustomCatalogModelSchema,
  ModelCatalogCurationSchema,
} from "../../../../shared/models/model-catalog-curation.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

/**
 * The user comes with the request, and an empty id is refused. The requests that change one user's
 * choices extend this.
 */
const UserRequestSchema = z.object({ userId: z.string().min(1) });

/**
 * Extended requests are flat: a custom model's fields lie beside userId, and the handlers split
 * them off again. SET_CURATION takes both lists, so a request with one of them missing is refused,
 * as is a text like "all" in place of a list. REFRESH needs no user, and its answer says just that
 * the refresh was accepted; the new models are announced later by UPDATED.
 */
export const modelCatalogChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(ModelCatalogIpcChannel.GET_CURATED, {
      requestSchema: UserRequestSchema,
      responseSchema: z.array(CatalogModelSchema),
      description: "List the models that a user has on",
    })
    .withDirectResponseChannel(ModelCatalogIpcChannel.GET_AVAILABLE, {
      requestSchema: UserRequestSchema,
      responseSchema: z.object({
        models: z.array(CatalogModelSchema.extend({ enabled: z.boolean() })).readonly(),
        curation: ModelCatalogCurationSchema,
      }),
      description: "List all models, with a user's choices",
    })
    .withDirectResponseChannel(ModelCatalogIpcChannel.GET_CURATION, {
      requestSchema: UserRequestSchema,
      responseSchema: ModelCatalogCurationSchema,
      description: "Read a user's choices of models",
    })
    .withDirectResponseChannel(ModelCatalogIpcChannel.SET_CURATION, {
      requestSchema: UserRequestSchema.extend({
        userEnabled: z.array(z.string()),
        userDisabled: z.array(z.string()),
      }),
      responseSchema: ModelCatalogCurationSchema,
      description: "Store which models a user switched on and off",
    })
    .withDirectResponseChannel(ModelCatalogIpcChannel.ADD_CUSTOM, {
      requestSchema: UserRequestSchema.extend(CustomCatalogModelSchema.shape),
      responseSchema: ModelCatalogCurationSchema,
      description: "Add a model that no list has",
    })
    .withDirectResponseChannel(ModelCatalogIpcChannel.REMOVE_CUSTOM, {
      requestSchema: UserRequestSchema.extend(CustomCatalogModelSchema.omit({ displayName: true }).shape),
      responseSchema: ModelCatalogCurationSchema,
      description: "Remove a model that a user has added",
    })
    .withDirectResponseChannel(ModelCatalogIpcChannel.REFRESH, {
      requestSchema: z.object({}).optional(),
      responseSchema: z.object({ accepted: z.literal(true) }),
      description: "Ask all sources for their models anew",
    })
    .withEventChannel(ModelCatalogEventType.UPDATED, {
      rendererChannel: ModelCatalogRendererChannel.UPDATED,
      batching: false,
      description: "The models may have changed",
    }),
);
