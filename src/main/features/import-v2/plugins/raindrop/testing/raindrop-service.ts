import { TestService } from "../../../pipeline/testing/test-service.ts";

const LISTS = { raindrops: "bookmarks", highlights: "highlights" } as const;

/** Answers as the bookmark service documents it. */
export class RaindropService extends TestService {
  account = 1;
  collections: readonly object[] = [];
  childCollections: readonly object[] = [];
  bookmarks: readonly object[] = [];
  highlights: readonly object[] = [];
  protected readonly variable = "KESTRUNE_RAINDROP_API_URL";
  protected readonly tokenScheme = "Bearer";

  /** Of all that can be asked for, only the page differs. */
  protected override describe(path: string, params: URLSearchParams): string {
    return params.has("page") ? `${path}?${params.get("page")}` : path;
  }

  protected answer(path: string, params: URLSearchParams): object {
    const [, family, part] = path.split("/");
    if (family === "user") return { result: true, user: { _id: this.account } };
    if (family === "collections") {
      return { result: true, items: part === "childrens" ? this.childCollections : this.collections };
    }
    const items = this[LISTS[family as keyof typeof LISTS]];
    const [page, size] = ["page", "perpage"].map((name) => Number(params.get(name)));
    const isCounted = family === "raindrops";
    return {
      result: true,
      items: items.slice(page! * size!, (page! + 1) * size!),
      ...(isCounted && { count: items.length }),
    };
  }
}
