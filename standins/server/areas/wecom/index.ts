/*
 * Lets managers bind a team to WeCom organisations and sync their staff into the team, with a
 * simulated organisation in place of the real service. Connections are stored per team, and
 * `directorySync` turns one into departments and members. The operator page changes the same
 * stored connections, by making a member of staff leave or the next sync fail, and a later sync
 * shows the effect.
 */
import { type WecomConnection, type WecomSyncResult, wecomTable } from '../../../../common/api/wecom';
import { company } from '../../company';
import { type Area, html, Refusal } from '../../kit';
import { teamRecords } from '../../teamRecords';
import { teamManager } from '../team/teamManager';
import { directorySync, type Upstream } from './sync';

/** This server never calls WeCom, so it requires the secret but doesn't store it. */
type StoredConnection = WecomConnection & Upstream;

/**
 * Removes the operator's settings, which are part of the simulation and not of the API.
 */
const toConnection = ({ leavers: _leavers, refusesNextSync: _refuses, ...connection }: StoredConnection): WecomConnection => connection;

/** A team's WeCom connections. Each one leads to a small made-up organisation, which the operator can change. */
export const wecom: Area = kit => {
  const people = company(kit);
  const connections = teamRecords<StoredConnection>(kit, 'wecom-connections', '企业微信连接');
  const directory = directorySync(kit);

  kit.serve(wecomTable, {
    // Any signed-in member may read the directory, whereas the connections require a manager.
    directory: call => directory.of(people.caller(call).team),
    getConnection: call => ({ connections: connections.all(teamManager(kit, call).team).map(toConnection) }),

    saveConnection(call) {
      const { team } = teamManager(kit, call);
      const { id, corpId = '', organizationName = '', corpSecret, agentId = '' } = call.body;
      if (!organizationName.trim()) throw new Refusal(400, '请填写企微组织名称', 'INVALID');
      // An existing connection can change its name and agent id. Its corp id stays, because the
      // connection's id is derived from it.
      if (id) return { connection: toConnection(connections.change(team, id, { organizationName, agentId })) };
      if (!corpId.trim() || !corpSecret?.trim()) throw new Refusal(400, '请填写 Corp ID 和自建应用 Secret', 'INVALID');
      // Compared within the team, so another team may bind the same organisation.
      if (connections.all(team).some(other => other.corpId === corpId)) throw new Refusal(409, '该企业微信已绑定', 'ALREADY_BOUND');
      // An organisation that is bound again continues the departments and members synced before.
      const connection: StoredConnection = {
        id: directory.connectionIdOf(team, corpId),
        organizationName,
        corpId,
        agentId,
        status: 'active',
        leavers: 0,
      };
      // Pushed straight into the stored list because the id is derived and not newly made; that is
      // why the save has to follow explicitly.
      connections.all(team).push(connection);
      kit.records.save();
      return { connection: toConnection(connection) };
    },

    deleteConnection(call) {
      connections.remove(teamManager(kit, call).team, call.params.id);
      return {};
    },

    sync(call) {
      const { team } = teamManager(kit, call);
      const { connectionId } = call.body;
      const result: WecomSyncResult = { succeeded: 0, failed: 0, departments: 0, members: 0 };
      // With an id, just that connection is synced; without one, each of the team's connections in
      // turn. An unknown id ends the request before anything is synced.
      for (const connection of connectionId ? [connections.find(team, connectionId)] : connections.all(team)) {
        // The refusal is used up here, so the sync after this one goes through. Skipping the rest
        // leaves the directory as it was, and the remaining connections are still synced.
        if (connection.refusesNextSync) {
          connections.change(team, connection.id, {
            status: 'error',
            lastSyncError: '企业微信拒绝了请求：Secret 无效或应用已停用',
            refusesNextSync: false,
          });
          result.failed++;
          continue;
        }
        const { departments, members } = directory.sync(team, connection);
        // Written after the directory has been replaced; it also lifts the error status of an
        // earlier refusal.
        connections.change(team, connection.id, { status: 'active', lastSyncError: '', lastSyncAt: new Date().toISOString() });
        result.succeeded++;
        result.departments += departments;
        result.members += members;
      }
      return { result };
    },
  });

  // The operator stands outside the teams, so the page lists the connections of them all.
  const everyConnection = () => people.teams.flatMap(team => connections.all(team));
  kit.operator.section('企业微信', () => {
    const options = everyConnection().map(({ id, organizationName }) => html`<option value="${id}">${organizationName}</option>`);
    if (options.length === 0) return html`<p class="soft">还没有团队绑定企业微信。</p>`;
    return html`<form method="post" action="/operator/wecom"><select name="id">${options}</select>
<button name="how" value="leave">一名员工离职</button><button class="quiet" name="how" value="fail">让下次同步失败</button></form>`;
  });
  kit.operator.action('wecom', ({ id, how }) => {
    // The page may be out of date: the connection can have been removed since the form was shown.
    const connection = everyConnection().find(entry => entry.id === id);
    if (!connection) return '企业微信连接不存在';
    // Leavers add up, so pressing the button twice before a sync removes two people at once.
    if (how === 'leave') connection.leavers++;
    else connection.refusesNextSync = true;
    kit.records.save();
    return '下次同步时生效';
  });
};
