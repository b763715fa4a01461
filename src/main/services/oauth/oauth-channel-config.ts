/*
 * Declares the OAuth channels between the main process and the renderer: which events go out,
 * where and with what priority, and what requests and responses look like. The request schemas
 * build on one another, from a known provider to the mark that the user asked, and from there to
 * the scopes and options of a flow. Only shapes are fixed here; the work is done by whoever
 * handles the channels.
 */
import { z } from "zod";
import { OAuthEventType, OAuthIpcChannel, OAuthRendererChannel } from "../../../../shared/channels/oauth.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { ChannelPriority } from "../../interfaces/SubSystem/channel-config/subsystem-channel-config.ts";
import { GoogleUserInfoSchema } from "./google-oauth-provider.ts";
import { KNOWN_PROVIDERS } from "./known-providers.ts";
import { OAuthMetadataSchema } from "./oauth-records.ts";

/**
 * Derived from KNOWN_PROVIDERS, so a name added there is accepted in requests at once. Among the
 * responses only the list of providers uses it; the others carry names as plain strings.
 */
const ProviderSchema = z.enum(KNOWN_PROVIDERS);
/**
 * IS_AUTHENTICATED takes this as it is, without the mark of the user, and gives back no more than
 * a yes or no.
 */
const ProviderRequestSchema = z.object({ provider: ProviderSchema });

/** Whatever reads, stores or deletes a secret is refused unless the user has just asked for it. */
const UserRequestSchema = ProviderRequestSchema.extend({ userInitiated: z.boolean().optional() });

/**
 * Both ways of starting a flow take this request, though one answers with the address to open and
 * the other with the outcome. The scopes must be present but may be an empty list. A request
 * without userInitiated still fits the shape, so the schema alone does not refuse it.
 */
const StartFlowRequestSchema = UserRequestSchema.extend({
  scopes: z.array(z.string()).readonly(),
  options: z.object({ forceNewAuth: z.boolean().optional(), timeout: z.number().optional() }).optional(),
});

/**
 * The value of success decides the rest: true requires metadata, and false requires an error text.
 * A failed sign-in is thus an ordinary response, and a reader who has checked success knows which
 * field is there.
 */
const CallbackResultSchema = z.discriminatedUnion("success", [
  z.object({ success: z.literal(true), provider: z.string(), metadata: OAuthMetadataSchema }),
  z.object({ success: z.literal(false), provider: z.string(), error: z.string() }),
]);

/**
 * Derived from the schema, so that code which builds a result and the check of that result cannot
 * drift apart.
 */
export type OAuthCallbackResult = z.infer<typeof CallbackResultSchema>;

/**
 * The priority is typed as ChannelPriority, so that a misspelt one is caught at compile time and
 * not widened to any string.
 */
const event = (rendererChannel: string, priority: ChannelPriority, description: string) => ({
  rendererChannel,
  priority,
  description,
});

/**
 * Several events share a renderer channel: FLOW_UPDATES carries three, AUTH_UPDATES and
 * TOKEN_UPDATES two each, so a listener must expect more than one kind. A callback needs a code
 * and a state that are not empty. For REVOKE_ACCESS partial() makes the provider optional as well,
 * and the response holds lists because more than one may be signed out. LIST_PROVIDERS has no
 * request schema, as it takes no input. Optional response fields, such as expiresAt, may be left
 * out, so the renderer has to cope without them.
 */
export const oauthChannelConfig = buildChannelConfig((channels) =>
  channels
    .withEventChannel(
      OAuthEventType.FLOW_STARTED,
      event(OAuthRendererChannel.FLOW_UPDATES, "high", "OAuth flow started"),
    )
    .withEventChannel(
      OAuthEventType.FLOW_COMPLETED,
      event(OAuthRendererChannel.FLOW_UPDATES, "high", "OAuth flow completed"),
    )
    .withEventChannel(
      OAuthEventType.FLOW_FAILED,
      event(OAuthRendererChannel.FLOW_UPDATES, "high", "OAuth flow failed"),
    )
    .withEventChannel(
      OAuthEventType.AUTHENTICATED,
      event(OAuthRendererChannel.AUTH_UPDATES, "high", "User authenticated"),
    )
    .withEventChannel(
      OAuthEventType.UNAUTHENTICATED,
      event(OAuthRendererChannel.AUTH_UPDATES, "high", "User unauthenticated"),
    )
    .withEventChannel(
      OAuthEventType.TOKEN_REFRESHED,
      event(OAuthRendererChannel.TOKEN_UPDATES, "medium", "Token refreshed"),
    )
    .withEventChannel(
      OAuthEventType.TOKEN_EXPIRED,
      event(OAuthRendererChannel.TOKEN_UPDATES, "high", "Token expired"),
    )
    .withDirectResponseChannel(OAuthIpcChannel.START_FLOW, {
      description: "Start OAuth flow",
      requestSchema: StartFlowRequestSchema,
      responseSchema: z.object({ provider: z.string(), state: z.string(), authUrl: z.url() }),
    })
    .withDirectResponseChannel(OAuthIpcChannel.START_FLOW_WITH_WINDOW, {
      description: "Start OAuth flow with window (opens automatically)",
      requestSchema: StartFlowRequestSchema,
      responseSchema: CallbackResultSchema,
    })
    .withDirectResponseChannel(OAuthIpcChannel.HANDLE_CALLBACK, {
      description: "Handle OAuth callback",
      requestSchema: UserRequestSchema.extend({ code: z.string().min(1), state: z.string().min(1) }),
      responseSchema: CallbackResultSchema,
    })
    .withDirectResponseChannel(OAuthIpcChannel.REVOKE_ACCESS, {
      description: "Revoke OAuth access",
      requestSchema: UserRequestSchema.partial(),
      responseSchema: z.object({
        signedOut: z.array(z.string()).readonly(),
        /** Those of them that could not be told, so that they may still honour the tokens. */
        notRevoked: z.array(z.string()).readonly(),
      }),
    })
    .withDirectResponseChannel(OAuthIpcChannel.REFRESH_TOKEN, {
      description: "Refresh OAuth token",
      requestSchema: UserRequestSchema,
      responseSchema: z.object({ provider: z.string(), expiresAt: z.number().optional() }),
    })
    .withDirectResponseChannel(OAuthIpcChannel.GET_AUTH_STATUS, {
      description: "Get authentication status",
      requestSchema: UserRequestSchema,
      responseSchema: z.object({
        provider: z.string(),
        isAuthenticated: z.boolean(),
        isSigningIn: z.boolean(),
        expiresAt: z.number().optional(),
        /** Whether the provider accepts the token right now: asked only for the user. */
        isTokenValid: z.boolean().optional(),
      }),
    })
    .withDirectResponseChannel(OAuthIpcChannel.IS_AUTHENTICATED, {
      description: "Check if authenticated",
      requestSchema: ProviderRequestSchema,
      responseSchema: z.object({ isAuthenticated: z.boolean() }),
    })
    .withDirectResponseChannel(OAuthIpcChannel.GET_ACCESS_TOKEN, {
      description: "Get access token",
      requestSchema: UserRequestSchema,
      responseSchema: z.object({ accessToken: z.string(), expiresAt: z.number().optional() }),
    })
    .withDirectResponseChannel(OAuthIpcChannel.LIST_PROVIDERS, {
      description: "List OAuth providers",
      responseSchema: z.object({
        providers: z.array(
          z.object({ provider: ProviderSchema, isConfigured: z.boolean(), isAuthenticated: z.boolean() }),
        ),
      }),
    })
    .withDirectResponseChannel(OAuthIpcChannel.GET_PROVIDER_INFO, {
      description: "Get provider information",
      requestSchema: UserRequestSchema,
      responseSchema: z.object({
        provider: z.string(),
        displayName: z.string().optional(),
        description: z.string().optional(),
        scopes: z.array(z.object({ scope: z.string(), description: z.string() })).readonly(),
        /** Who is signed in: asked only for the user. */
        account: GoogleUserInfoSchema.optional(),
      }),
    }),
);
