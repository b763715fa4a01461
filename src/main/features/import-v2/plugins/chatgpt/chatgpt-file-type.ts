export const ChatGptFileType = {
  USER_UPLOAD: "user_upload",
  SYSTEM_GENERATED: "system_generated",
  DALLE_GENERATION: "dalle_generation",
  AUDIO_RECORDING: "audio_recording",
  UNKNOWN: "unknown",
} as const;

export type ChatGptFileType = (typeof ChatGptFileType)[keyof typeof ChatGptFileType];
