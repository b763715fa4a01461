/** What the window asks about a user's profile and photo. The user id "default" stands for the active user. */
export const UserServiceIpcChannel = {
  SELECT_PROFILE_IMAGE: "user-service:select-profile-image",
  PROCESS_PROFILE_IMAGE: "user-service:process-profile-image",
  GET_PROFILE_IMAGE: "user-service:get-profile-image",
  DELETE_PROFILE_IMAGE: "user-service:delete-profile-image",
  UPDATE_USER_PROFILE: "user-service:update-user-profile",
  GET_USER_PROFILE: "user-service:get-user-profile",
} as const;

/** The user service's events on the bus. */
export const UserServiceEvent = {
  PROFILE_IMAGE_SELECTED: "user-service:profile-image-selected",
  PROFILE_IMAGE_PROCESSED: "user-service:profile-image-processed",
  PROFILE_IMAGE_DELETED: "user-service:profile-image-deleted",
  PROFILE_IMAGE_ERROR: "user-service:profile-image-error",
  SERVICE_INITIALIZED: "user-service:service-initialized",
  SERVICE_ERROR: "user-service:service-error",
} as const;

export const ProfileRendererChannel = {
  /** Where the window hears what happens to profile photos. */
  PROFILE_UPDATES: "profile:profile-updates",
} as const;
