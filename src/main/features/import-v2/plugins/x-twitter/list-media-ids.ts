import type { Tweet } from "./archive-records.ts";

/** Names the files of a post, in its own order, as the archive does. Of a film, it has one of several sizes. */
export const listMediaIds = ({ extended_entities }: Tweet): string[] =>
  (extended_entities?.media ?? [])
    .flatMap(({ media_url_https, video_info }) => [
      media_url_https,
      ...(video_info?.variants ?? []).map(({ url }) => url),
    ])
    .flatMap((address) => /\/([^/.?]+)(?:[.?][^/]*)?$/.exec(address ?? "")?.[1] ?? []);
