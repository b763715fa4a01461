/*
 * Reads a mail from an address and draws its subject, correspondents, the names of its files and
 * its text. Lines stand in until there is an answer, and a failure offers another try. The text is
 * shown as it was read, with no quotes or signature closed.
 */
import { useQuery } from "@tanstack/react-query";
import { listNames } from "../../formats/list-names.ts";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { Correspondents } from "./correspondents.tsx";
import { readMailFile } from "./read-mail-file.ts";

/** A mail that was attached to another one, or lies in a file. */
export default function MailFile({ address }: { address: string }) {
  // With `gcTime` at 0 the mail leaves the cache once nothing shows it. Without retries a failure
  // is told at once, and trying again is up to the reader.
  const { data, error, refetch } = useQuery({
    queryKey: ["mail-file", address],
    queryFn: () => readMailFile(address),
    gcTime: 0,
    retry: false,
  });
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls
    <section aria-label="Mail" tabIndex={0} className="@container overflow-y-auto outline-none">
      <div className="mx-auto max-w-[44rem] px-8 py-10 text-base">
        {error && (
          <Problem what="This mail could not be read." error={error} onRetry={() => void refetch()} />
        )}
        {!data && !error && <SkeletonLines />}
        {data && (
          <>
            <h2 dir="auto" className="text-2xl font-semibold tracking-tight wrap-anywhere">
              {data.subject}
            </h2>
            <Correspondents mail={data.mail} />
            {data.files.length > 0 && (
              <p className="pt-4 text-sm text-text-secondary">
                With {listNames(data.files)}, which the program for your mails can take out.
              </p>
            )}
            <pre dir="auto" className="pt-6 font-sans text-base whitespace-pre-wrap wrap-anywhere">
              {data.text}
            </pre>
          </>
        )}
      </div>
    </section>
  );
}
