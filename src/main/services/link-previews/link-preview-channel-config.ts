/*
 * Declares the channels on which link previews talk to the rest of the program. Three of them
 * answer requests: one generates a preview, one reads a cached one and one clears the cache, each
 * with a schema for both directions. The others announce events. Generating uses the same two
 * schemas as the action link.preview.generate, so a change to them affects both ways in.
 */
import {
  LINK_PREVIEWS_ENTITY,
  LinkPreviewEvent,
  LinkPreviewIpcChannel,
  LinkPreviewRendererChannel,
} from "../../../../shared/channels/link-previews.ts";
import {
  ClearedLinkPreviewsSchema,
  ClearLinkPreviewsRequestSchema,
  FoundLinkPreviewSchema,
  GeneratedLinkPreviewSchema,
  GenerateLinkPreviewRequestSchema,
  GetLinkPreviewRequestSchema,
} from "../../../../shared/link-previews/link-preview-requests.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

/**
 * Spread into the events after which previews read earlier may be out of date: stored, failed and
 * invalidated. The events for initialisation, cache activity and a site being asked go without it.
 * A new event that changes stored previews needs it too.
 */
const MAKES_STALE = { makesStale: [LINK_PREVIEWS_ENTITY] } as const;

/**
 * Builds a new configuration at each call. SITE_ASKED is the only event here that names a renderer
 * channel, and it uses its own name for it.
 */
export const createLinkPreviewChannelConfig = () =>
  buildChannelConfig((channels) =>
    channels
      .withDirectResponseChannel(LinkPreviewIpcChannel.GENERATE, {
        requestSchema: GenerateLinkPreviewRequestSchema,
        responseSchema: GeneratedLinkPreviewSchema,
        description: "Generate or retrieve a cached link preview for a URL",
      })
      .withDirectResponseChannel(LinkPreviewIpcChannel.GET, {
        requestSchema: GetLinkPreviewRequestSchema,
        responseSchema: FoundLinkPreviewSchema,
        description: "Read a cached link preview without network egress",
      })
      .withDirectResponseChannel(LinkPreviewIpcChannel.CLEAR_CACHE, {
        requestSchema: ClearLinkPreviewsRequestSchema,
        responseSchema: ClearedLinkPreviewsSchema,
        description: "Clear cached link preview metadata for a vault",
      })
      .withEventChannel(LinkPreviewEvent.SERVICE_INITIALIZED, {
        priority: "low",
        description: "Link preview subsystem initialized",
      })
      .withEventChannel(LinkPreviewEvent.STORED, {
        ...MAKES_STALE,
        priority: "medium",
        description: "Link preview metadata stored in the active vault cache",
      })
      .withEventChannel(LinkPreviewEvent.FAILED, {
        ...MAKES_STALE,
        priority: "medium",
        description: "Link preview generation failed or was blocked by policy",
      })
      .withEventChannel(LinkPreviewEvent.CACHE_INVALIDATED, {
        ...MAKES_STALE,
        priority: "medium",
        description: "Link preview cache invalidated for a vault",
      })
      .withEventChannel(LinkPreviewEvent.CACHE_ACTIVITY, {
        priority: "low",
        description: "Sanitized link preview cache hit/miss and generation telemetry",
      })
      .withEventChannel(LinkPreviewRendererChannel.SITE_ASKED, {
        rendererChannel: LinkPreviewRendererChannel.SITE_ASKED,
        description: "A page or picture is being fetched for a preview",
      }),
  );
