/*
 * Declares what the user service and the window say to each other: the events it publishes and the
 * requests it answers. Zod schemas describe the requests and responses, and the request types are
 * inferred from them, so schema and handler types change together. UserService hands the finished
 * configuration to its base class and registers one handler for each of the six request channels.
 */
import { z } from "zod";
import {
  ProfileRendererChannel,
  UserServiceEvent,
  UserServiceIpcChannel,
} from "../../../../shared/channels/users.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { ChannelPriority } from "../../interfaces/SubSystem/channel-config/subsystem-channel-config.ts";

/**
 * The base of the request schemas below. An empty id is refused, while "default" passes as an
 * ordinary string and is replaced by the active user's id in the service.
 */
const UserRequestSchema = z.object({ userId: z.string().min(1) });
const DimensionsSchema = z.object({ width: z.number(), height: z.number() });

/**
 * The names are nullable but not optional: an unset name has to be sent as null and may not be
 * left out. The service's toProfile maps the database's field names to these.
 */
const UserProfileSchema = z.object({
  id: z.string(),
  email: z.string(),
  firstName: z.string().nullable(),
  lastName: z.string().nullable(),
  displayName: z.string().nullable(),
});

/** A user as the window sees one. */
export type UserProfile = z.infer<typeof UserProfileSchema>;

/**
 * Both a missing path and null are accepted, for a user without a photo. The service turns null
 * into undefined before it opens the dialog.
 */
const SelectProfileImageRequestSchema = UserRequestSchema.extend({ currentPhotoPath: z.string().nullish() });
export type SelectProfileImageRequest = z.infer<typeof SelectProfileImageRequestSchema>;

/**
 * The schema takes any string as tempPath; whether it names an upload is checked by the service
 * before it reads the file. The type of cropData is left open as well, and the service hands it
 * unchanged to the image processor.
 */
const ProcessProfileImageRequestSchema = UserRequestSchema.extend({
  tempPath: z.string(),
  cropData: z.unknown().optional(),
});
export type ProcessProfileImageRequest = z.infer<typeof ProcessProfileImageRequestSchema>;

/**
 * A field that is left out arrives as undefined and keeps its stored value, so the window can send
 * just what has changed.
 */
const UpdateUserProfileRequestSchema = UserRequestSchema.extend({
  firstName: z.string().nullish(),
  lastName: z.string().nullish(),
  email: z.string().nullish(),
  displayName: z.string().nullish(),
});
export type UpdateUserProfileRequest = z.infer<typeof UpdateUserProfileRequestSchema>;

/**
 * Gives the two arguments of withEventChannel for an event about the photo. Without "as const" the
 * result would be an array of unknown length, which TypeScript doesn't let one spread into fixed
 * parameters. The four photo events share one renderer channel; the two service events are
 * declared without any.
 */
const photoEvent = (event: string, priority: ChannelPriority, description: string) =>
  [event, { rendererChannel: ProfileRendererChannel.PROFILE_UPDATES, priority, description }] as const;

/**
 * Its type is the type argument of UserService's base class, so a changed channel or schema here
 * also affects how the handlers there are typed.
 */
export const userServiceChannelConfig = buildChannelConfig((channels) =>
  channels
    .withEventChannel(
      ...photoEvent(UserServiceEvent.PROFILE_IMAGE_SELECTED, "medium", "Profile image selected"),
    )
    .withEventChannel(
      ...photoEvent(UserServiceEvent.PROFILE_IMAGE_PROCESSED, "high", "Profile image processed"),
    )
    .withEventChannel(
      ...photoEvent(UserServiceEvent.PROFILE_IMAGE_DELETED, "medium", "Profile image deleted"),
    )
    .withEventChannel(...photoEvent(UserServiceEvent.PROFILE_IMAGE_ERROR, "high", "Profile image error"))
    .withEventChannel(UserServiceEvent.SERVICE_INITIALIZED, {
      priority: "low",
      description: "User service initialized",
    })
    .withEventChannel(UserServiceEvent.SERVICE_ERROR, { priority: "high", description: "User service error" })
    .withDirectResponseChannel(UserServiceIpcChannel.SELECT_PROFILE_IMAGE, {
      description: "Select a profile image",
      requestSchema: SelectProfileImageRequestSchema,
      responseSchema: z.object({
        tempPath: z.string(),
        previewDataUrl: z.string(),
        mimeType: z.string(),
        size: z.number(),
        dimensions: DimensionsSchema,
      }),
    })
    .withDirectResponseChannel(UserServiceIpcChannel.PROCESS_PROFILE_IMAGE, {
      description: "Process selected profile image",
      requestSchema: ProcessProfileImageRequestSchema,
      responseSchema: z.object({
        profilePath: z.string(),
        thumbnailPath: z.string(),
        profileUrl: z.string(),
        thumbnailUrl: z.string(),
        metadata: z.object({
          processedAt: z.number(),
          originalSize: z.number(),
          profileSize: z.number(),
          thumbnailSize: z.number(),
          dimensions: DimensionsSchema,
        }),
      }),
    })
    .withDirectResponseChannel(UserServiceIpcChannel.GET_PROFILE_IMAGE, {
      description: "Get user profile image",
      requestSchema: UserRequestSchema,
      responseSchema: z.object({ profileUrl: z.string().nullable(), thumbnailUrl: z.string().nullable() }),
    })
    .withDirectResponseChannel(UserServiceIpcChannel.DELETE_PROFILE_IMAGE, {
      description: "Delete user profile image",
      requestSchema: UserRequestSchema,
      responseSchema: z.object({ success: z.literal(true) }),
    })
    .withDirectResponseChannel(UserServiceIpcChannel.UPDATE_USER_PROFILE, {
      description: "Update user profile information",
      requestSchema: UpdateUserProfileRequestSchema,
      responseSchema: z.object({ user: UserProfileSchema }),
    })
    .withDirectResponseChannel(UserServiceIpcChannel.GET_USER_PROFILE, {
      description: "Get user profile information",
      requestSchema: UserRequestSchema,
      responseSchema: z.object({ user: UserProfileSchema.nullable() }),
    }),
);
