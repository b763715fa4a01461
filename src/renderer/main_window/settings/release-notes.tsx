/*
 * Offers the release notes behind a button and fetches them when the dialog opens. A first query
 * asks whether there are any to offer, and without a yes nothing is shown. The second lives in the
 * dialog, which exists only while it is open.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import {
  ExternalServiceIpcChannel,
  type ReleaseNote,
} from "../../../../shared/channels/external-services.ts";
import { ask } from "../bridge/ask.ts";
import { RequestError } from "../bridge/request-error.ts";
import { formatDay } from "../formats/times.ts";
import { Button } from "../primitives/button.tsx";
import { Dialog } from "../primitives/dialog.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { SettingRow } from "./setting-list.tsx";

/** They come from the internet, so only when somebody wants to read them. */
export function ReleaseNotes() {
  const [isOpen, setOpen] = useState(false);
  const { data: isThere } = useQuery({
    queryKey: ["has-release-notes"],
    queryFn: () => ask(ExternalServiceIpcChannel.HAS_RELEASE_NOTES),
  });
  // Covers three cases: no answer yet, a failed question, and a no. None of them leaves an empty
  // row or an error behind.
  if (!isThere) return null;
  return (
    <div>
      <SettingRow
        label="Release notes"
        hint="What each version has changed. They are fetched from the internet."
      >
        <Button onClick={() => setOpen(true)}>Show</Button>
      </SettingRow>
      {isOpen && <NotesDialog onClose={() => setOpen(false)} />}
    </div>
  );
}

function NotesDialog({ onClose }: { onClose: () => void }) {
  // Notes already in the cache stay visible while they are fetched again. An error is hidden
  // during a new try, and the skeleton stands only where there is nothing to show.
  const {
    data: notes,
    error,
    refetch,
    isFetching,
  } = useQuery({ queryKey: ["release-notes"], queryFn: fetchNotes });
  return (
    <Dialog title="Release notes" onClose={onClose}>
      <div className="flex flex-col gap-7 pb-5">
        {isFetching && !notes && <SkeletonLines />}
        {error && !isFetching && (
          <Problem what="The release notes could not be fetched." error={error} onRetry={refetch} />
        )}
        {notes?.length === 0 && <p className="text-text-secondary">There are none yet.</p>}
        {notes?.map(({ id, name, tag_name, published_at, body }) => (
          <section key={id}>
            <h3 className="text-base font-semibold">{name || tag_name}</h3>
            {published_at && <p className="text-text-tertiary">{formatDay(new Date(published_at))}</p>}
            <p className="mt-2 break-words whitespace-pre-wrap select-text">{body.trim()}</p>
          </section>
        ))}
      </div>
    </Dialog>
  );
}

async function fetchNotes(): Promise<readonly ReleaseNote[]> {
  const channel = ExternalServiceIpcChannel.FETCH_RELEASE_NOTES;
  const notes = await ask(channel);
  // A failure can arrive as a normal answer that carries a message. Thrown here, it becomes the
  // query's error, and the dialog can offer another try. A list has no such property, so even an
  // empty one passes.
  if ("message" in notes) throw new RequestError(channel, notes.message);
  return notes;
}
