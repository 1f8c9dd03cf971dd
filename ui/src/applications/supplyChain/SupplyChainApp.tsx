/*
 * Decides what a user sees of the supply chain application: a loading or error frame, a notice
 * about missing permission, or the workspace. Access and data source are read together as one
 * record, and both determine which modules are visible. The workspace remembers the chosen module
 * between visits and shares the data source with the pages below it through a context.
 */
import { useEffect, useState } from 'react';
import { type SupplyChainAccess, type SupplyChainDataSource, supplyChainApi } from '../../api/supplyChain';
import { AppFrame, AppHeader, Box, failingWith, NoPermissionNotice, RecordBody, useRecord } from '../../kit';
import { DataSourceContext } from './dataSource';
import { SupplyChainOnboardingGuide } from './guide/SupplyChainOnboardingGuide';
import { storedTexts } from './storedTexts';
import { supplyChainModules } from './supplyChainModules';
import { visibleModuleKeys } from './visibleModules';

const subtitle = '从进货到发货，货和账一起管';
const maxModulesOfSimpleMode = 4;

/**
 * Without access or menus the second request is skipped and `source` stays undefined, which
 * `SupplyChainApp` treats as no permission. A failure of either request rejects the whole, so a
 * reload repeats both.
 */
async function readFrame(): Promise<{ access: SupplyChainAccess; source?: SupplyChainDataSource }> {
  const access = await supplyChainApi.getSupplyChainAccess();
  if (!access.allowed || access.menuKeys.length === 0) return { access };
  return { access, source: await supplyChainApi.getSupplyChainDataSource() };
}

/** The supply chain application: master data, stock, purchasing, production and sales. */
export function SupplyChainApp({ appName }: { appName: string }) {
  const frame = useRecord('supply-chain-frame', 'frame', () => readFrame().catch(failingWith('数据源状态读取失败')));
  if (!frame.value)
    return (
      <Box data-workspace-shell="" data-supply-chain-loading-shell={frame.error ? undefined : ''}>
        <AppHeader name={appName} subtitle={subtitle} />
        <RecordBody record={frame} minHeight={420}>
          {() => null}
        </RecordBody>
      </Box>
    );
  const { access, source } = frame.value;
  if (!source || visibleModuleKeys(access, source).length === 0)
    return <NoPermissionNotice text={`你还没有${appName}的使用权限，请联系团队负责人在「设置 - 账号权限」中把你添加为使用成员。`} />;
  return <Workspace appName={appName} access={access} source={source} />;
}

function Workspace({ appName, access, source }: { appName: string; access: SupplyChainAccess; source: SupplyChainDataSource }) {
  const keys = visibleModuleKeys(access, source);
  const [chosen, choose] = useState(() => storedTexts.get('view'));
  // A stored key may name a module that is not visible to this user. `keys` is never empty here,
  // because `SupplyChainApp` shows the notice in that case.
  const shown = keys.find(key => key === chosen) ?? keys[0];
  // Stores the module actually shown, so a fallback also replaces an outdated stored key.
  useEffect(() => storedTexts.set('view', shown), [shown]);

  // Four visible modules still count as simple; a fifth turns the mode off for the pages.
  const frame = { simpleMode: keys.length <= maxModulesOfSimpleMode, manageable: access.manageable, sourceEnabled: source.enabled };
  return (
    <DataSourceContext value={source}>
      <AppFrame
        name={appName}
        subtitle={subtitle}
        startAccess={access}
        access={async () => access}
        modules={supplyChainModules.map(module => ({ ...module, page: () => module.page(frame) }))}
        opens={module => keys.some(key => key === module.key)}
        selected={shown}
        onSelect={choose}
        underNavigation={<SupplyChainOnboardingGuide availableMenuKeys={keys} todoSource={source} onNavigate={choose} />}
      />
    </DataSourceContext>
  );
}
