/*
 * Offers two ways on when the local writer of a text plan has no usable model. One takes over the
 * file already used for conversations: it is validated and saved, the small-tasks flag is switched
 * on, and onChange lets the caller plan again. The other goes to the model settings and first
 * notes the present address, the vault and the entry ids, which it then writes into the shared
 * textRequest store. TextDialog reads that note to hide the request meanwhile and show it again on
 * return.
 */
import { useMutation } from "@tanstack/react-query";
import type { TextPlan } from "../../../../../shared/augmentation/entry-texts.ts";
import { FilesystemIpcChannel } from "../../../../../shared/channels/filesystem.ts";
import { useAnswerer } from "../../ask/composer/use-answerer.ts";
import { ask } from "../../bridge/ask.ts";
import { isOutsideModel } from "../../models/model-id.ts";
import { modelMenuOptions } from "../../models/model-menu-options.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { useAccount } from "../../queries/account.ts";
import { useVault } from "../../queries/vault-context.ts";
import { goTo } from "../../routing/route.ts";
import { explainModelFile } from "../../settings/model-files/explain-model-file.ts";
import { switchModelOn } from "../../settings/model-files/switch-model-on.ts";
import { SMALL_TASKS_FIELD, SMALL_TASKS_FLAG } from "../../settings/models/local-utility-gguf-picker.tsx";
import { textRequest } from "./text-request.ts";

/**
 * Stands for a conversation with nothing in it yet. It lives outside the component so that every
 * render hands useAnswerer the same object.
 */
const NEW_CONVERSATION = { text: "", attachments: [] };

interface MissingWriterProps {
  readonly blockIds: TextPlan["blockIds"];
  /** The file that answers in conversations, where it can write these texts, too. */
  readonly chatModelPath: string | undefined;
  /**
   * Called after an attempt to take over the file, whether it worked or not.
   */
  readonly onChange: () => void;
}

/** Says which model is missing, and leads to where one is chosen. */
export function MissingWriter({ blockIds, chatModelPath, onChange }: MissingWriterProps) {
  const { id: userId } = useAccount().user;
  const { id: vaultId } = useVault();
  const { model } = useAnswerer(undefined, NEW_CONVERSATION, false);
  // Stays undefined without a model, for an outside model, and where the menu yields no group for
  // it.
  const place = model && !isOutsideModel(model) ? modelMenuOptions([model])[0]?.place : undefined;
  const which = place?.id === "local-gemma" ? "another" : "a";
  // The comparison with false matters: an undefined place does not count as a service. An outside
  // model therefore gets the last sentence, with "a" and not "another".
  const lack = !model
    ? "These texts need a model file in Kestrune, or a service."
    : place?.isLocal === false
      ? "The small model needs a model file in Kestrune. Or choose one of your services above."
      : `The model that answers you can’t write these texts. They need ${which} model file in Kestrune, or a service.`;
  // A file that fails validation comes back as an answer with ok false. It is told here, the flag
  // stays untouched, and the mutation still counts as successful. onError hears of calls that
  // reject, such as a failed saving of the flag.
  const taking = useMutation({
    mutationFn: async (path: string) => {
      const channel = FilesystemIpcChannel.VALIDATE_AND_SAVE_UTILITY_MODEL;
      const answer = await ask(channel, { userId, path });
      if (answer.ok) await switchModelOn(userId, SMALL_TASKS_FLAG);
      else notify("error", explainModelFile(answer.error ?? ""));
    },
    onError: (error) => notify("error", `The choice could not be saved. ${explainBriefly(error)}`),
    onSettled: onChange,
  });
  return (
    <div>
      <p className="text-text-secondary">
        {chatModelPath ? "The model file that you have for conversations can write these texts, too." : lack}
      </p>
      <div className="mt-2 flex flex-wrap gap-2">
        {chatModelPath && (
          <Button size="small" busy={taking.isPending} onClick={() => taking.mutate(chatModelPath)}>
            Use it for this, too
          </Button>
        )}
        <Button size="small" onClick={() => goAndChoose(blockIds, vaultId)}>
          Choose a model
        </Button>
      </div>
    </div>
  );
}

/** The list where the entries were chosen is gone then: only their ids tell what they were. */
function goAndChoose(blockIds: readonly number[], vaultId: string): void {
  // Read before goTo, which leads away from this address. An empty hash becomes "#/" so that there
  // is an address to come back to.
  const address = window.location.hash || "#/";
  goTo("/settings/models", { field: SMALL_TASKS_FIELD, back: address });
  const left = { address, vaultId };
  const readBlockIds = async () => blockIds;
  // Replaces readBlockIds with one that returns the ids already planned, so the later plan does
  // not depend on the list's selection. A request closed in the meantime stays null.
  textRequest.set(
    (request) => request && { ...request, left, entries: { ...request.entries, readBlockIds } },
  );
}
