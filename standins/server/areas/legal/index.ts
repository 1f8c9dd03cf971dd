/*
 * Sets up the legal area. One `legalRecords` object is built and handed to each part, so the
 * endpoints and the operator page work on the same collections and access rules. Contracts,
 * properties and litigations are served by their own modules; members, file reading and the
 * operator's section are wired up here.
 */
import { randomUUID } from 'node:crypto';
import { legalStreams, legalTable } from '../../../../common/api/legal';
import { teamSeeds } from '../../companySeed';
import { type Area, html, type ServerKit } from '../../kit';
import { serveContracts } from './contracts';
import { type LegalRecords, legalRecords } from './legalRecords';
import { serveLitigations } from './litigations';
import { serveProperties } from './properties';
import { identifyParties, recognizeFiles, reviewContract } from './reading';

/** Legal compliance: contracts, intellectual property, litigation, and the AI that reads and reviews their files. */
export const legal: Area = kit => {
  const records = legalRecords(kit);
  serveMembers(kit, records);
  serveContracts(kit, records);
  serveProperties(kit, records);
  serveLitigations(kit, records);
  serveReading(kit, records);
  addOperatorSection(kit, records);
};

/**
 * These handlers pass the whole call on, so the access object itself decides who may see or change
 * the members.
 */
function serveMembers(kit: ServerKit, { access }: LegalRecords) {
  kit.serve(legalTable, {
    getLegalComplianceAccess: call => ({ access: access.access(call) }),
    listLegalComplianceMembers: call => ({ members: access.list(call) }),
    saveLegalComplianceMember: call => ({ member: access.save(call) }),
    removeLegalComplianceMember: access.remove,
  });
}

function serveReading(kit: ServerKit, { access }: LegalRecords) {
  kit.serve(legalTable, {
    async identifyLegalContractParties(call) {
      // Called only for its refusal: a caller without this menu is turned away before any file is
      // read.
      access.enter(call, 'contract-review');
      return { parties: await identifyParties(kit, call.body.fileUrl, call.signal) };
    },
    recognizeLegalComplianceFiles(call) {
      // No menu is named here, unlike in the two contract review handlers. The team's name goes
      // along to the recognition.
      const { team } = access.enter(call);
      const { kind, propertyType, attachments: files = [] } = call.body ?? {};
      return recognizeFiles(kit, { kind, propertyType, files }, team.name, call.signal);
    },
  });

  // The review is served from a table of its own because it answers with a stream of events
  // instead of one JSON body.
  kit.serve(legalStreams, {
    streamContractReview(call) {
      access.enter(call, 'contract-review');
      return reviewContract(kit, call.body, call.signal);
    },
  });
}

function addOperatorSection(kit: ServerKit, { contracts, litigations }: LegalRecords) {
  kit.operator.section('法务', () => {
    // Read inside the callback, so the list shows the cases as they are when the section is built,
    // not as they were at start-up.
    const options = litigations.all({ id: teamSeeds[0].id }).map(row => html`<option value="${row.id}">${row.caseNumber}</option>`);
    // Takes the first contract that has a file; the destructuring relies on there being at least
    // one.
    const [{ fileUrl, fileName }] = contracts.all({ id: teamSeeds[0].id }).filter(row => row.fileUrl);
    return html`<p>样例合同，用来试 AI 识别和审查：<a href="${fileUrl}">${fileName}</a></p><form method="post" action="/operator/legal/followup"><select name="id">${options}</select>
<input name="content" size="40" placeholder="法院来电：开庭改到下周三" required><button>添加跟进记录</button></form>`;
  });
  kit.operator.action('legal/followup', ({ id, content }) => {
    const team = { id: teamSeeds[0].id };
    const followup = { id: randomUUID(), content, createdByName: '高翔', followedAt: new Date().toISOString() };
    // The newest follow-up goes first, and the whole list is replaced. This calls the collection's
    // own `change`, not the versioned one of `legalRecords`, so no version is compared here.
    litigations.change(team, id, { followups: [followup, ...(litigations.find(team, id).followups ?? [])] });
    return '已添加跟进记录';
  });
}
