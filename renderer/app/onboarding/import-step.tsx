import { SETUP_ITEM_ROUTES } from "../../../domain/setup.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { WizardButton, WizardPage, type WizardState } from "./wizard-page.tsx";

export function ImportStep(wizard: WizardState) {
  const { busy, next, complete } = wizard;
  return (
    <WizardPage
      {...wizard}
      title="Bring your contacts in"
      text="A CRM with nobody in it can't do much. Import a CSV or a spreadsheet — Halvery matches up the columns for you and skips anyone already here."
      buttons={
        <>
          <WizardButton disabled={busy} onClick={() => complete(SETUP_ITEM_ROUTES.contacts)}>
            Import contacts
          </WizardButton>
          <SecondaryButton disabled={busy} onClick={next} className="h-10!">
            I'll add them later
          </SecondaryButton>
        </>
      }
    />
  );
}
