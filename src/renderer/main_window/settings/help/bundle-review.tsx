/*
 * Lets a person look through a packed support bundle before it is saved. BundleReview lists the
 * files with a checkbox each, and a click on a name opens BundleFile, which fetches that one
 * file's content. The names left out are kept in a remembered store together with the operation
 * they belong to, and go along with the approval. Saving and discarding are both requests about
 * the same operation id.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { Save } from "lucide-react";
import { useState } from "react";
import { SupportBundleIpcChannel } from "../../../../../shared/channels/support-bundle.ts";
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import type { BundleContents } from "../../../../../shared/support-bundle/support-bundle.ts";
import { ask } from "../../bridge/ask.ts";
import { remembered } from "../../bridge/remembered.ts";
import { useStore } from "../../bridge/store.ts";
import { Button } from "../../primitives/button.tsx";
import { Checkbox } from "../../primitives/checkbox.tsx";
import { Dialog } from "../../primitives/dialog.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { describeBundleFile } from "./describe-bundle-file.ts";

interface BundleReviewProps {
  readonly operationId: string;
  readonly contents: BundleContents;
  /**
   * Called once the approval request has ended, whether it went well or failed.
   */
  readonly onApproved: () => void;
}

/** What is always in a bundle: without it, the rest can't be read. */
const MANIFEST = "manifest.json";

/** What somebody wants to keep to themselves stays left out when they come back to the screen. */
const lastChoice = remembered<{ readonly operationId: string; readonly names: readonly string[] }>(
  "support-bundle-left-out",
  { operationId: "", names: [] },
);

/** Shows each file of a packed bundle, and saves those that the person agrees to. */
export function BundleReview({ operationId, contents: { files, missing }, onApproved }: BundleReviewProps) {
  const choice = useStore(lastChoice);
  // A remembered choice counts only for the bundle it was made for. If the store holds operation
  // "a" with "screenshot.png" and this is operation "b", nothing is left out, and the first change
  // here replaces the older choice.
  const leftOut = choice.operationId === operationId ? choice.names : [];
  // Name of the file whose dialog is open, or undefined while none is.
  const [shown, setShown] = useState<string>();
  // The request names the files to leave out, not those to keep, so an empty list means that the
  // whole bundle is saved.
  const approval = useMutation({
    mutationFn: () => ask(SupportBundleIpcChannel.APPROVE_CONTENTS, { operationId, leftOut }),
    onSettled: onApproved,
  });
  // There is no callback here: the parent learns of the end through the pushed events, which make
  // it fetch the progress again.
  const disposal = useMutation({
    mutationFn: () => ask(SupportBundleIpcChannel.CANCEL_BUNDLE, { operationId }),
  });
  // Ticking a box removes the name from the list and clearing it appends the name. With
  // "screenshot.png" left out, clearing "import-history.json" gives both names, and ticking the
  // screenshot again leaves only the second. A box that is ticked is not in the list yet, so
  // clearing it adds no duplicate.
  const include = (name: string, isIncluded: boolean) =>
    lastChoice.set({
      operationId,
      names: isIncluded ? leftOut.filter((other) => other !== name) : [...leftOut, name],
    });
  // The manifest's box is disabled, so its name can't get into the list by a click. The name stays
  // a button all the same, since the file can be read like the others.
  return (
    <div>
      <p className="font-medium">
        This is in it. Open what you want to see, and leave out what you want to keep.
      </p>
      <ul aria-label="Files of the support bundle" className="mt-2 divide-y divide-border-subtle">
        {files.map(({ name, sizeBytes }) => (
          <li key={name} className="flex items-center gap-3 py-1.5">
            <Checkbox
              aria-label={`Include ${describeBundleFile(name)}`}
              checked={!leftOut.includes(name)}
              disabled={name === MANIFEST}
              onChange={(isIncluded) => include(name, isIncluded)}
            />
            <button
              type="button"
              onClick={() => setShown(name)}
              className="min-w-0 flex-1 wrap-anywhere text-left text-text-link underline-offset-2 hover:underline"
            >
              {describeBundleFile(name)}
            </button>
            <span className="shrink-0 text-text-tertiary">{formatBytes(sizeBytes)}</span>
          </li>
        ))}
      </ul>
      {missing.length > 0 && (
        <section aria-label="Not in it" className="mt-4 text-text-secondary">
          <p>This is not in it:</p>
          <ul className="mt-1 list-disc pl-5">
            {missing.map(({ name, reason }) => (
              <li key={name} className="break-words">
                {describeBundleFile(name)}: {reason}
              </li>
            ))}
          </ul>
        </section>
      )}
      <div className="mt-4 flex flex-wrap gap-2">
        <Button kind="primary" icon={Save} busy={approval.isPending} onClick={() => approval.mutate()}>
          Save as a file
        </Button>
        <Button busy={disposal.isPending} onClick={() => disposal.mutate()}>
          Discard
        </Button>
      </div>
      {shown && <BundleFile operationId={operationId} name={shown} onClose={() => setShown(undefined)} />}
    </div>
  );
}

interface BundleFileProps {
  readonly operationId: string;
  readonly name: string;
  readonly onClose: () => void;
}

/**
 * Mounted only while a name is chosen, so a file's content is first asked for when somebody opens
 * it. The key holds the operation id as well, because each bundle has files of the same names and
 * the cache would otherwise show those of an earlier one.
 */
function BundleFile({ operationId, name, onClose }: BundleFileProps) {
  const { data: file, error } = useQuery({
    queryKey: ["support-bundle-file", operationId, name],
    queryFn: () => ask(SupportBundleIpcChannel.READ_FILE, { operationId, name }),
  });
  // The skeleton stands only while there is neither content nor an error. An empty text gets a
  // sentence of its own, so that it isn't taken for a failure, and the note about the cut goes
  // below whatever is shown.
  return (
    <Dialog title={describeBundleFile(name)} description={name} width="large" onClose={onClose}>
      {error && <Problem what="The file could not be read." error={error} />}
      {!file && !error && <SkeletonLines />}
      {file?.kind === "picture" && <img src={file.content} alt="This window as the bundle shows it" />}
      {file?.kind === "text" && (
        <pre className="pb-4 font-mono text-xs break-words whitespace-pre-wrap">
          {file.content || "It is empty."}
        </pre>
      )}
      {file?.isCut && <p className="pb-4 text-text-tertiary">The rest is like this, and too long to show.</p>}
    </Dialog>
  );
}
