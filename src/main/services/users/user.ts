import { z } from "zod";

/** A row of the table of users. Times are in milliseconds since the epoch. */
export interface User {
  readonly id: string;
  readonly email: string;
  readonly first_name: string | null;
  readonly last_name: string | null;
  readonly display_name: string | null;
  /** Virtual paths. */
  readonly profile_image_path: string | null;
  readonly thumbnail_image_path: string | null;
  readonly profile_image_mime_type: string | null;
  readonly onboarded: boolean;
  /** As the window tells it. */
  readonly onboarded_at: number | string | null;
  readonly onboarding_step: number;
  readonly created_at: number;
  readonly updated_at: number;
  /** Whether the application runs as this user. There is at most one. */
  readonly active: boolean;
}

/** It also names the folder of the user's photos. */
export const UserIdSchema = z.string().regex(/^(?!\.{1,2}$)[^/\\]+$/, "Invalid user ID");

// The address of a new user has the local machine's name for a domain.
export const EmailSchema = z.email({ pattern: z.regexes.unicodeEmail, error: "Invalid email address" });

export const NewUserSchema = z.object({
  id: UserIdSchema,
  email: EmailSchema,
  first_name: z.string().nullish(),
  last_name: z.string().nullish(),
  display_name: z.string().nullish(),
});

export const UserUpdateSchema = NewUserSchema.omit({ id: true }).extend({
  email: EmailSchema.nullish(),
  onboarded: z.boolean().nullish(),
  onboarded_at: z.union([z.number(), z.string()]).nullish(),
  onboarding_step: z.int().nullish(),
  profile_image_path: z.string().nullish(),
  thumbnail_image_path: z.string().nullish(),
  profile_image_mime_type: z.string().nullish(),
});

export type NewUser = z.input<typeof NewUserSchema>;

/** Null clears what belongs to the photo and leaves everything else as it is. */
export type UserUpdate = z.input<typeof UserUpdateSchema>;
