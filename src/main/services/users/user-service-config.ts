export interface UserServiceConfig {
  readonly image: {
    /** MIME types of the pictures that may be chosen. Only JPEG, PNG and WebP can be stored. */
    readonly allowedFormats: readonly string[];
    /** In bytes. */
    readonly maxFileSize: number;
    /** Edge length in pixels. */
    readonly profileSize: number;
  };
  readonly storage: {
    /** How many photos a user's folder keeps, the newest ones. */
    readonly maxProfilesPerUser: number;
    /** Milliseconds until a chosen picture that was not stored is deleted. */
    readonly tempRetention: number;
  };
}

export const DEFAULT_USER_SERVICE_CONFIG: UserServiceConfig = {
  image: {
    allowedFormats: ["image/jpeg", "image/png", "image/webp"],
    maxFileSize: 10 * 1024 * 1024,
    profileSize: 400,
  },
  storage: {
    maxProfilesPerUser: 5,
    // Also the time until the first clean-up, so it must fit into a short use of the application.
    tempRetention: 60 * 60_000,
  },
};
