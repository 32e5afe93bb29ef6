/** The receptionist's own phone number, and the user's numbers that she can answer, too. */
import { useState } from "react";
import { Link } from "react-router";
import { toast } from "sonner";
import type { FrontdeskNumberReply } from "../../../domain/api/frontdesk.ts";
import type { TwilioNumber } from "../../../domain/api/phone.ts";
import { apiClient } from "../../api/client.ts";
import { DangerLinkButton, SecondaryButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { Switch } from "../../ui/choice.tsx";
import { confirm } from "../../ui/confirm.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { Callout, SettingsSection } from "../../ui/page.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { useLoad } from "../../ui/use-load.ts";
import { FindNumber } from "./find-number.tsx";
import { reloadFrontdeskCards, useFrontdeskReload } from "./reload-cards.ts";

async function readNumbers() {
  const [frontdesk, all, { waiting_because: waiting }] = await Promise.all([
    apiClient.frontdesk.numberGet(),
    apiClient.frontdesk.numbers(),
    apiClient.frontdeskSettings.get(),
  ]);
  const own = all.filter((number) => number.voice_enabled === 1 && number.frontdesk_managed !== 1);
  return { frontdesk, own, waiting };
}

export function FrontdeskNumberCard() {
  const load = useLoad(readNumbers, []);
  useFrontdeskReload(load.reload);
  if (load.state === "loading") return null;
  if (load.state === "failed") {
    return (
      <SettingsSection title="Your Frontdesk number">
        <Callout
          tone="danger"
          title="Could not load your number"
          body={load.error}
          action={<SecondaryButton onClick={load.reload}>Try again</SecondaryButton>}
        />
      </SettingsSection>
    );
  }
  const { frontdesk, own, waiting } = load.value;
  async function answer(number: Pick<TwilioNumber, "id" | "phone_number">, on: boolean) {
    const name = formatPhone(number.phone_number);
    try {
      const { waiting_because: reason } = await apiClient.frontdesk.answer(number.id, on);
      toast(reason ?? (on ? `Ilvy answers ${name}.` : `Ilvy no longer answers ${name}.`));
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not change that."));
    }
    reloadFrontdeskCards();
  }
  return (
    <SettingsSection title="Your Frontdesk number">
      {waiting && (
        <div className="mb-3">
          <Callout title="Not in effect yet" body={waiting} />
        </div>
      )}
      {frontdesk.number ? (
        <FrontdeskNumber frontdesk={frontdesk} number={frontdesk.number} onAnswer={answer} />
      ) : frontdesk.can_provision ? (
        <FindNumber country={frontdesk.default_country} />
      ) : (
        <Callout
          tone="info"
          title="No Frontdesk number yet"
          body={
            frontdesk.problem ??
            "Halvery can’t issue a number right now. Try again in a little while."
          }
        />
      )}
      {own.length > 0 && (
        <Card className="mt-4 px-4">
          <h3 className="pt-3 font-semibold">Your own numbers</h3>
          <p className="pb-1 text-muted text-small">
            When and whether she picks up first follows your schedule on the{" "}
            <Link to="/frontdesk" className="font-medium text-second underline">
              Frontdesk
            </Link>{" "}
            page.
          </p>
          {own.map((number) => (
            <AnswerSwitch key={number.id} number={number} label={number.label} onAnswer={answer} />
          ))}
        </Card>
      )}
      {(frontdesk.number || own.length > 0) && (
        <p className="mt-3 text-muted text-small">
          She answers while this computer sleeps. So for as long as she does, your own Twilio
          account also holds your ElevenLabs key, and what she may know of your latest 2,000
          contacts: names, companies, jobs, notes, calls, appointments and to-dos. Both are taken
          out when she stops.
        </p>
      )}
    </SettingsSection>
  );
}

type AnswerableNumber = Pick<TwilioNumber, "id" | "phone_number" | "ilvy_answers_inbound">;
type OnAnswer = (number: AnswerableNumber, on: boolean) => Promise<void>;

interface AnswerSwitchProps {
  number: AnswerableNumber;
  label: string | null;
  onAnswer: OnAnswer;
}

function AnswerSwitch({ number, label, onAnswer }: AnswerSwitchProps) {
  const [isChanging, setChanging] = useState(false);
  const name = formatPhone(number.phone_number);
  return (
    <div className="flex min-h-12 items-center gap-3 border-line border-t first:border-t-0">
      <span className="font-medium">{name}</span>
      <span className="min-w-0 flex-1 truncate text-second">{label}</span>
      <span className="text-second text-small">Ilvy answers</span>
      <Switch
        label={`Ilvy answers ${name}`}
        checked={number.ilvy_answers_inbound === 1}
        disabled={isChanging}
        onChange={async (on) => {
          setChanging(true);
          await onAnswer(number, on);
          setChanging(false);
        }}
      />
    </div>
  );
}

interface FrontdeskNumberProps {
  frontdesk: FrontdeskNumberReply;
  number: AnswerableNumber;
  onAnswer: OnAnswer;
}

function FrontdeskNumber({ frontdesk, number, onAnswer }: FrontdeskNumberProps) {
  const [isReleasing, setReleasing] = useState(false);
  async function release() {
    const sure = await confirm({
      title: `Give back ${formatPhone(number.phone_number)}?`,
      body: "The number is released right away and cannot be recovered. Anything still forwarded to it stops reaching anyone. Stop forwarding at your carrier first.",
      confirmLabel: "Give it back",
    });
    if (!sure) return;
    setReleasing(true);
    try {
      await apiClient.frontdesk.numberRelease();
      toast("Number released.");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not release the number."));
    }
    setReleasing(false);
    reloadFrontdeskCards();
  }
  return (
    <Card className="px-4 pb-4">
      <AnswerSwitch number={number} label="Takes calls for Ilvy only" onAnswer={onAnswer} />
      <h3 className="mt-2 font-semibold">Forward your line to it</h3>
      <ul className="mt-1 ml-4 list-disc text-second">
        {frontdesk.instructions.map((step) => (
          <li key={step}>{step}</li>
        ))}
      </ul>
      <p className="mt-3 text-muted text-small">
        While she takes no calls, or in your hours to answer first, the number rings your cell, or
        goes to voicemail if you gave none below.{" "}
        {number.ilvy_answers_inbound === 1
          ? "Hear her: call it from your own phone."
          : "Switch her on, then call it from your own phone to hear her."}
      </p>
      <DangerLinkButton disabled={isReleasing} onClick={release} className="mt-3 self-start">
        Give it back
      </DangerLinkButton>
    </Card>
  );
}
