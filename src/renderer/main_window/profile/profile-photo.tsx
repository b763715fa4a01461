/*
 * Shows the user's photo as a round button that lets them choose another, with a small one to
 * remove it. The address comes from a query, and both changes go through the bridge and then
 * invalidate that query, so the picture shown is the stored one and not a guess. Failures become
 * notices, except when the user closes the selection without choosing.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { Camera, X } from "lucide-react";
import { UserServiceIpcChannel } from "../../../../shared/channels/users.ts";
import { toPageAddress } from "../../../../shared/page-address.ts";
import { ask } from "../bridge/ask.ts";
import { RequestError } from "../bridge/request-error.ts";
import { notify } from "../notifications/notify.ts";
import { Spinner } from "../primitives/spinner.tsx";
import { Tooltip } from "../primitives/tooltip.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";

/**
 * Used to fetch and to invalidate, which must name the same key or a new photo wouldn't appear. As
 * keys match by their beginning, invalidating the whole account family refreshes the photo too.
 */
const QUERY_KEY = [QueryFamily.ACCOUNT, "photo"];
/** Stands for whoever uses the application. */
const USER = { userId: "default" };

/** The user's photo, which a click chooses. */
export function ProfilePhoto() {
  const { data: address } = useQuery({ queryKey: QUERY_KEY, queryFn: fetchPhoto });
  // Returns the promise, so a change counts as pending until the new address has been fetched. The
  // spinner therefore gives way to the new photo, not to the old one.
  const refetch = () => queryClient.invalidateQueries({ queryKey: QUERY_KEY });
  const choice = useMutation({
    mutationFn: choosePhoto,
    onSuccess: refetch,
    onError: (error) => notify("error", `The photo could not be used. ${explainBriefly(error)}`),
  });
  const removal = useMutation({
    mutationFn: () => ask(UserServiceIpcChannel.DELETE_PROFILE_IMAGE, USER),
    onSuccess: refetch,
    onError: (error) => notify("error", `The photo could not be removed. ${explainBriefly(error)}`),
  });
  const label = address ? "Change your photo" : "Add a photo";
  return (
    <div className="relative size-14 shrink-0">
      <Tooltip text={label} side="top">
        <button
          type="button"
          aria-label={label}
          aria-busy={choice.isPending}
          disabled={choice.isPending}
          onClick={() => choice.mutate()}
          className="flex size-full items-center justify-center overflow-hidden rounded-full bg-surface-2 text-text-tertiary ring-1 ring-border-default transition-colors ring-inset hover:bg-surface-3 hover:text-text-secondary"
        >
          {choice.isPending ? (
            <Spinner />
          ) : address ? (
            <img src={address} alt="" className="size-full object-cover" />
          ) : (
            <Camera aria-hidden className="size-5" />
          )}
        </button>
      </Tooltip>
      {address && (
        <button
          type="button"
          aria-label="Remove your photo"
          onClick={() => removal.mutate()}
          className="absolute -top-1 -right-1 flex size-5 items-center justify-center rounded-full border border-border-default bg-surface-0 text-text-secondary shadow-raised hover:text-text-primary dark:bg-surface-3"
        >
          <X aria-hidden className="size-3" />
        </button>
      )}
    </div>
  );
}

/**
 * Gives null where there is no photo, as a query's function must not resolve to undefined.
 */
async function fetchPhoto(): Promise<string | null> {
  const { thumbnailUrl } = await ask(UserServiceIpcChannel.GET_PROFILE_IMAGE, USER);
  return thumbnailUrl && toPageAddress(thumbnailUrl);
}

/**
 * Two steps in a fixed order: the selection yields a temporary path, which the processing needs.
 */
async function choosePhoto(): Promise<void> {
  try {
    const { tempPath } = await ask(UserServiceIpcChannel.SELECT_PROFILE_IMAGE, USER);
    await ask(UserServiceIpcChannel.PROCESS_PROFILE_IMAGE, { ...USER, tempPath });
  } catch (error) {
    // Closing the selection arrives as an error, but is no failure. It ends like a success, at the
    // cost of one needless refetch, while other errors go on to the notice.
    const isCancelled = error instanceof RequestError && error.code === "USER_SELECT_CANCELLED";
    if (!isCancelled) throw error;
  }
}
