/** Only American and Canadian numbers can be bought here. Tells shops elsewhere how to get one of theirs. */
import { Link } from "react-router";
import { homeCountry } from "../../ui/country.ts";
import { ExternalLink } from "../../ui/external-link.tsx";
import { TWILIO_PAGES } from "./twilio-pages.ts";

/** `isElsewhere` adds a link to the page with "Add existing". */
export const OtherCountriesNote = ({ isElsewhere = false }) =>
  !["US", "CA"].includes(homeCountry()) && (
    <p className="mt-2 text-small">
      For a number of another country, buy it in the{" "}
      <ExternalLink href={TWILIO_PAGES.console}>Twilio Console</ExternalLink>, then bring it in{" "}
      {isElsewhere ? (
        <>
          under{" "}
          <Link to="/settings/twilio" className="font-medium underline">
            Phone numbers
          </Link>
        </>
      ) : (
        "here"
      )}{" "}
      with <strong>Add existing</strong>.
    </p>
  );
