/*
 * Ends the welcome: it explains when the application goes online and offers two ways on, which
 * differ in the page they lead to. The form hands the label of the chosen way to onSubmit, and
 * finish stores that the welcome is done before anything on screen changes. As the last step it
 * takes no onNext.
 */
import { SettingsLegacyIpcChannel } from "../../../../shared/channels/settings-legacy.ts";
import { ask } from "../bridge/ask.ts";
import type { Account } from "../queries/account.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { goTo } from "../routing/route.ts";
import { welcomeDraft } from "./welcome-draft.ts";
import { WelcomeForm, type WelcomeStepProps } from "./welcome-form.tsx";

/** All occasions on which the application itself uses the internet. */
const OCCASIONS = [
  [
    "AI models",
    "If you choose a model on the internet, your questions and what it reads for them go to its maker. Models on this computer send nothing.",
  ],
  ["Updates", "It looks for a new version only when you ask."],
  [
    "Services you connect",
    "If you sign in to one or store a key for it, Kestrune talks to that service, for what you ask of it.",
  ],
  ["Links", "Links in your records open in your browser when you click them. Nothing is loaded before."],
] as const;

/**
 * Serves as the button's label and as the value compared in onSubmit, so the two can't drift
 * apart. Any other way leads to the start page.
 */
const IMPORT = "Import something";

export const PrivacyStep = ({ onBack }: WelcomeStepProps) => (
  <WelcomeForm
    title="What leaves this computer"
    introduction="Nothing, unless you say so. There is no account, no copy in a cloud, and no usage statistics."
    failure="The welcome could not be ended."
    ways={[IMPORT, "Look around first"]}
    onSubmit={(way) => finish(way === IMPORT ? "/imports/new" : "/")}
    onBack={onBack}
  >
    <section>
      <h2 className="font-medium">When Kestrune goes online</h2>
      <dl className="mt-3 grid grid-cols-[auto_1fr] gap-x-6 gap-y-2.5">
        {OCCASIONS.map(([occasion, explanation]) => (
          <div key={occasion} className="contents">
            <dt>{occasion}</dt>
            <dd className="text-text-secondary">{explanation}</dd>
          </div>
        ))}
      </dl>
    </section>
    <p className="text-text-secondary">
      Since nobody else has your records, nobody else can bring them back: include them in your backups. The
      settings show their folders under “Your data”.
    </p>
  </WelcomeForm>
);

/** From here on the frame is shown, at this place. */
async function finish(path: string): Promise<void> {
  // Comes first because it can fail. A rejection skips everything below, so the form can show the
  // failure with the draft still whole and the user can try again.
  const { data: user } = await ask(SettingsLegacyIpcChannel.SET_ONBOARDING, {
    onboarded: true,
    onboarded_at: Date.now(),
  });
  // The route is set while the cached account still holds the old user, so whatever reacts to the
  // new one finds the destination already in place.
  goTo(path, {}, { replace: true });
  // Puts the stored user into the cached account and keeps its other fields. With no account
  // cached the updater returns undefined, and React Query then writes nothing.
  queryClient.setQueryData<Account>([QueryFamily.ACCOUNT], (account) => account && { ...account, user });
  welcomeDraft.set({});
}
