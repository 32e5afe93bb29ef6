import { Send } from "lucide-react";
import { type ReactNode, useId } from "react";
import { PaperHead } from "../../records/page/paper-head.tsx";
import { PrimaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { FormNotice } from "../../ui/form.tsx";
import { Band } from "../../ui/page.tsx";
import { reachWords } from "../../ui/reach-note.tsx";
import { FieldDesk, SigningFieldEditor } from "../fields/editor.tsx";
import { BeforeSending } from "./before-sending.tsx";
import { DocumentFields } from "./document-fields.tsx";
import type { SendSetup } from "./page.tsx";
import { SignerPicker } from "./signer-picker.tsx";
import { type SendState, useSend } from "./use-send.ts";
import { fieldsBefore, NO_CHOICE, signerRoles } from "./values.ts";

interface SendFormProps {
  /** The name under which unsaved values are kept. */
  name: string;
  setup: SendSetup;
  /** Empty if no template is chosen yet. */
  templateId: string;
}

export function SendForm({ name, setup, templateId }: SendFormProps) {
  const state = useSend(name, setup, templateId);
  const { values, set, marks, file } = state;
  const form = useId();
  return (
    <div data-fills-sheet className="flex h-full min-h-0 flex-col">
      <PaperHead
        back={{ to: "/documents", label: "Documents" }}
        title={<h1 className="text-title">Send for signing</h1>}
        actions={
          <PrimaryButton
            form={form}
            icon={Send}
            disabled={!state.maySend}
            loading={state.isSending}
            loadingLabel="Sending…"
          >
            Send
          </PrimaryButton>
        }
      />
      {state.problem && <Band tone="danger">{state.problem}</Band>}
      <FieldDesk>
        <form
          id={form}
          noValidate
          onSubmit={(event) => {
            event.preventDefault();
            void state.send();
          }}
          className="grid max-w-280 grid-cols-2 gap-x-10 gap-y-6 px-(--content-inset) py-5 max-lg:grid-cols-1"
        >
          <Section title="Document">
            <DocumentFields state={state} />
          </Section>
          {state.isChosen && (
            <div className="flex flex-col gap-6">
              <WhoSigns state={state} />
              {fieldsBefore(marks).length > 0 && (
                <Section title="You fill in before sending">
                  <BeforeSending
                    fields={fieldsBefore(marks)}
                    values={values.prefill}
                    onChange={(prefill) => set({ prefill })}
                  />
                </Section>
              )}
            </div>
          )}
        </form>
        {values.isOneOff && file && (
          <div className="border-line border-t">
            <SigningFieldEditor
              pdf={file.data}
              marks={marks}
              onChange={(changed) => set({ marks: changed })}
            />
          </div>
        )}
      </FieldDesk>
    </div>
  );
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="flex min-w-0 flex-col gap-3">
    <h2 className="text-lead">{title}</h2>
    {children}
  </section>
);

function WhoSigns({ state }: { state: SendState }) {
  const { values, set, marks, signers, site } = state;
  const others = signerRoles(marks);
  const hasSender = marks.roles.length > others.length;
  return (
    <Section title="Who signs">
      {others.length === 0 && <p className="text-second">Add a signer to the document first.</p>}
      {others.map((role) => (
        <SignerPicker
          key={role.key}
          label={role.label}
          choice={signers[role.key] ?? NO_CHOICE}
          onChange={(change) => state.setSigner(role.key, change)}
        />
      ))}
      {hasSender && (
        <p className="text-second">
          You sign it too
          {site.reach === "everybody" && " — you will get an email when it is your turn"}.
        </p>
      )}
      {marks.roles.length > 1 && (
        <Checkbox
          label={`Sign in order${hasSender ? " (you sign last)" : ""}`}
          checked={values.ordered}
          onChange={(ordered) => set({ ordered })}
        />
      )}
      {site.reach !== "everybody" && (
        <FormNotice tone="warn">
          Signing links open {reachWords(site.reach)} only, so nobody is emailed one. Once it is
          sent, you open or copy each signer's link from its page.
        </FormNotice>
      )}
    </Section>
  );
}
