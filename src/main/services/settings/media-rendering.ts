import { z } from "zod";

const MAX_SIZE_BYTES = 10 * 1024 * 1024;
const PICTURES_AND_VIDEOS = ["image/*", "video/*"];
const PICTURES = ["image/*"];

/** Which media the window shows among the blocks of each datasource. */
export const DEFAULT_MEDIA_RENDERING = {
  default: { enabled: false, paths: [], allowedTypes: PICTURES_AND_VIDEOS, maxSize: MAX_SIZE_BYTES },
  datasources: {
    roam: switchedOff(PICTURES_AND_VIDEOS),
    obsidian: switchedOff(PICTURES_AND_VIDEOS),
    textFolders: switchedOff(PICTURES_AND_VIDEOS),
    imessage: switchedOff(PICTURES_AND_VIDEOS),
    imessageWin: switchedOff(PICTURES_AND_VIDEOS),
    telegram: switchedOff(PICTURES_AND_VIDEOS),
    twitter: switchedOff(PICTURES_AND_VIDEOS),
    chatgpt: switchedOff(PICTURES),
    claude: switchedOff(PICTURES),
    imageFolders: switchedOff(PICTURES),
    inboxFolder: switchedOff([...PICTURES_AND_VIDEOS, "application/pdf"]),
    filesystemInventory: switchedOff(["*/*"]),
    csv: switchedOff(["text/csv"]),
    readwise: switchedOff(PICTURES),
  },
};

export const MediaRenderingSchema = z.object({
  default: z.object({ enabled: z.boolean(), paths: z.array(z.unknown()) }),
  datasources: z.record(
    z.string(),
    z.object({
      enabled: z.boolean(),
      paths: z.array(z.string()),
      allowedTypes: z.array(z.unknown()).nullish(),
      maxSize: z.number().nullish(),
    }),
  ),
});

function switchedOff(allowedTypes: readonly string[]) {
  return { enabled: false, paths: [], allowedTypes };
}
