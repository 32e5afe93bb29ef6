import { type FormEvent, useState } from "react";
import { changeFrom } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";
import { takeFocus } from "../../ui/focus.ts";
import { FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { RolePicker } from "./role-picker.tsx";
import { WizardButton, WizardPage, type WizardState } from "./wizard-page.tsx";

const FORM = "profile";

export function ProfileStep(wizard: WizardState) {
  const { user, runUnlessCompleted, next, busy } = wizard;
  const [firstName, setFirstName] = useState(user.first_name ?? firstWord(user.display_name));
  const [lastName, setLastName] = useState(user.last_name ?? otherWords(user.display_name));
  const [company, setCompany] = useState(user.company_name ?? "");
  const [trade, setTrade] = useState(user.industry ?? "");

  function submit(event: FormEvent) {
    event.preventDefault();
    const [first, last, industry] = [firstName.trim(), lastName.trim(), trade.trim()];
    void runUnlessCompleted(async () => {
      const profile = {
        first_name: first || null,
        last_name: last || null,
        display_name: `${first} ${last}`.trim() || null,
        company_name: company.trim() || null,
        industry: industry || null,
      };
      try {
        await apiClient.onboarding.updateProfile(changeFrom(user, profile));
      } catch (failure) {
        if (Object(failure).code !== "CHANGED") throw failure;
        // A colleague has filled in the profile meanwhile. Keep what they entered.
        return next();
      }
      // Ignore errors, because the account then keeps the general pipeline.
      if (industry) await apiClient.onboarding.applyRoleTemplate(industry).catch(() => {});
      next();
    });
  }

  return (
    <WizardPage
      {...wizard}
      title="Welcome to Halvery"
      text="Two things and you're in. We'll use your name in the dashboard greeting and on anything you send."
      buttons={
        <WizardButton type="submit" form={FORM} loading={busy} loadingLabel="Setting up…">
          Continue
        </WizardButton>
      }
    >
      <form id={FORM} onSubmit={submit} className="mt-5 flex flex-col gap-4">
        <div className="grid grid-cols-2 gap-3">
          <TextInput
            className="h-10!"
            ref={takeFocus}
            aria-label="First name"
            placeholder="First name"
            autoComplete="given-name"
            value={firstName}
            onChange={(event) => setFirstName(event.target.value)}
          />
          <TextInput
            className="h-10!"
            aria-label="Last name"
            placeholder="Last name"
            autoComplete="family-name"
            value={lastName}
            onChange={(event) => setLastName(event.target.value)}
          />
        </div>
        <FormField hint="Appears on invoices. You can change it later in Settings.">
          <TextInput
            className="h-10!"
            aria-label="Business name (optional)"
            placeholder="Business name (optional)"
            autoComplete="organization"
            maxLength={80}
            value={company}
            onChange={(event) => setCompany(event.target.value)}
          />
        </FormField>
        <RolePicker value={trade} onChange={setTrade} />
      </form>
    </WizardPage>
  );
}

// Sign-up asks for the whole name in one field.
const firstWord = (name: string | null) => name?.split(" ")[0] ?? "";
const otherWords = (name: string | null) => name?.split(" ").slice(1).join(" ") ?? "";
