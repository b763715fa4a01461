/*
 * Loads a JSON feed of releases and reduces it to the fields of `ReleaseNote`. Request, status,
 * parsing and schema are passed in that order, and each has its own failure message.
 */
import { z } from "zod";
import type { ReleaseNote, ReleaseNotesFailure } from "../../../../../shared/channels/external-services.ts";
import { messageOf } from "../../../libs/message-of.ts";

/**
 * Optional fields that are absent or null get one fixed form, so readers need not test for
 * undefined. Unknown keys are dropped, and a single entry that does not fit refuses the whole
 * feed.
 */
const FeedSchema: z.ZodType<ReleaseNote[]> = z.array(
  z.object({
    id: z.union([z.string(), z.number()]),
    tag_name: z.string(),
    name: z.string().nullish().transform(orNull),
    body: z
      .string()
      .nullish()
      .transform((body) => body ?? ""),
    html_url: z.string(),
    published_at: z.string().nullish().transform(orNull),
    prerelease: z
      .boolean()
      .nullish()
      .transform((prerelease) => prerelease ?? false),
  }),
);

/** What each release has brought, as its feed tells it. Never fails. */
export async function fetchReleaseNotes(
  url: string,
  fetch: typeof globalThis.fetch = globalThis.fetch,
): Promise<ReleaseNote[] | ReleaseNotesFailure> {
  let response: Response;
  try {
    response = await fetch(url, { headers: { Accept: "application/json" } });
  } catch (error) {
    return fail(`Network error: ${messageOf(error)}`);
  }
  if (!response.ok) {
    // Only this failure carries `httpStatus`.
    return { ...fail(explainStatus(response.status)), httpStatus: response.status };
  }
  let content: unknown;
  try {
    content = await response.json();
  } catch {
    return fail("Could not parse release notes.");
  }
  // `safeParse` does not throw; on a mismatch its `data` is undefined.
  return FeedSchema.safeParse(content).data ?? fail("Release notes are in an unexpected format.");
}

function fail(message: string): ReleaseNotesFailure {
  return { status: false, message };
}

function explainStatus(status: number): string {
  if (status === 404) return "Release notes were not found.";
  if (status === 429) return "Too many requests for release notes. Please try again later.";
  if (status >= 500) return "The server of the release notes is not available. Please try again later.";
  return `Release notes could not be loaded (status ${status}).`;
}

/**
 * Has to stay a function declaration: `FeedSchema` uses it while the module loads, before a
 * `const` here would be set.
 */
function orNull(text: string | null | undefined): string | null {
  return text ?? null;
}
