/*
 * Shows which file a built-in model uses and lets a person choose another. The path is read from
 * the user's preferences and then checked on disk, while choosing, checking and storing happen in
 * the main process behind the given channel. A refused file is an ordinary result with an
 * explanation, and the file stored earlier goes on being shown. After an accepted one, the query
 * is run again to show the new path.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { type ReactNode, useEffect, useRef } from "react";
import { FilesystemIpcChannel } from "../../../../../shared/channels/filesystem.ts";
import { SettingsIpcChannel } from "../../../../../shared/channels/settings.ts";
import { ask } from "../../bridge/ask.ts";
import { Button } from "../../primitives/button.tsx";
import { onceFocusReturned } from "../../primitives/once-focus-returned.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { useAccount } from "../../queries/account.ts";
import { SettingRow } from "../setting-list.tsx";
import { explainModelFile } from "./explain-model-file.ts";

export interface ModelFileProps {
  /** What the file is for: "Gemma 4". */
  readonly model: string;
  /** Lets the user choose a file, and stores it once it has been checked. */
  readonly channel: (typeof FilesystemIpcChannel)[
    | "SELECT_AND_SAVE_GEMMA_MODEL"
    | "SELECT_AND_SAVE_UTILITY_MODEL"];
  /** Under which it is stored. */
  readonly preference: string;
  /** Which file is wanted, and where it comes from. */
  readonly advice: ReactNode;
  /** Whether somebody was led here to choose one. */
  readonly isWanted?: boolean;
  /**
   * Called only after a file was accepted, not after a refusal or a choice without a result. The
   * button stays busy until its promise ends.
   */
  readonly onChosen?: () => Promise<unknown>;
}

/** The file of a model that runs inside the application, or why the one just chosen can't be it. */
export function ModelFile({ model, channel, preference, advice, isWanted, onChosen }: ModelFileProps) {
  const { id: userId } = useAccount().user;
  const queries = useQueryClient();
  // User and preference are both in the key, so the files of two models or two accounts don't mix
  // in the cache.
  const queryKey = ["model-file", userId, preference];
  const { data: file } = useQuery({ queryKey, queryFn: () => findFile(userId, preference) });
  const choice = useMutation({
    // The result is the text of a refusal, or null when there is nothing to say. An answer that is
    // not ok and has no error also gives null and so leaves no message. Only a request that fails
    // ends up as the mutation's error.
    mutationFn: async () => {
      const answer = await ask(channel, { userId });
      if (!answer.ok) return answer.error ? explainModelFile(answer.error) : null;
      await Promise.all([queries.invalidateQueries({ queryKey }), onChosen?.()]);
      return null;
    },
  });
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (isWanted) onceFocusReturned(() => button.current?.focus());
  }, [isWanted]);
  // A failed request goes before a refusal. Before the first choice, and after one that went well,
  // this is empty and no message is drawn.
  const refusal = choice.error ? `No file could be chosen. ${explainBriefly(choice.error)}` : choice.data;
  // A fresh refusal hides the note that the stored file is gone, so only one alert stands there.
  // That the earlier file stays is said only if there is one and it still exists.
  return (
    <SettingRow
      label="Model file"
      hint={
        <>
          {file ? <span className="select-text">{file.path}</span> : advice}
          {file?.isGone && !refusal && (
            <Trouble>The file is not there any more. Choose it anew, or another one.</Trouble>
          )}
          {refusal && (
            <Trouble>
              {refusal} {file && !file.isGone && "The earlier one stays."}
            </Trouble>
          )}
        </>
      }
    >
      <Button
        ref={button}
        busy={choice.isPending}
        onClick={() => choice.mutate()}
        aria-label={`Choose file for ${model}`}
      >
        Choose file
      </Button>
    </SettingRow>
  );
}

const Trouble = ({ children }: { children: ReactNode }) => (
  <span role="alert" className="mt-1 block text-error-foreground">
    {children}
  </span>
);

/**
 * Gives null when no path is stored, which makes the row show the advice. A stored path is
 * returned even if the check finds nothing there, so the person can see which file is gone.
 */
async function findFile(userId: string, preference: string) {
  const { settings } = await ask(SettingsIpcChannel.GET_USER_SETTINGS, { userId });
  const path = settings?.preferences[preference];
  // A preference can hold something other than text, so its type is checked before it is used as a
  // path.
  if (typeof path !== "string" || !path) return null;
  const found = await ask(FilesystemIpcChannel.VALIDATE_PATH, { path });
  return { path, isGone: !found?.validPath };
}
