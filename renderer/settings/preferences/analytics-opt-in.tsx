import { useState } from "react";
import { isOptedOut, optIn, optOut } from "../../analytics/index.ts";
import { Switch } from "../../ui/choice.tsx";
import { HelpLink } from "../../ui/help.tsx";
import { SettingRow } from "../../ui/page.tsx";

const LABEL = "Help improve Halvery";

export function AnalyticsOptInToggle() {
  const [on, setOn] = useState(() => !isOptedOut());
  function change(to: boolean) {
    (to ? optIn : optOut)();
    setOn(!isOptedOut());
  }
  return (
    <SettingRow
      label={LABEL}
      hint={
        <>
          Usage events tied to your account — page views and feature milestones, never your CRM data
          and never your email address. <HelpLink article="privacy">Privacy policy</HelpLink>{" "}
          explains the full scope.
        </>
      }
    >
      <Switch label={LABEL} checked={on} onChange={change} />
    </SettingRow>
  );
}
