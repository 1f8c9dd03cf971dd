/*
 * Follows one application's deployment from the first load until it is active or has failed.
 * Loading, starting and polling all pass their answers through one function, which stores the
 * deployment and tells the caller when it is active. The first load runs once per mount, so each
 * application needs its own mount.
 */
import { useEffect, useRef, useState } from 'react';
import type { AiApplication, SaasDeployment } from '../../../../../common/api/apps';
import { enterpriseApi, newRequestKey } from '../../../api';
import { sentenceOf, toast, useLatest } from '../../../kit';
import { reportFailure } from '../reportFailure';

const pollMs = 2000;

/**
 * The deployment of the selected marketplace application. A pending deployment starts when a manager opens it, and is polled until it ends.
 */
export function useSaasDeployment(id: string, manager: boolean, onActive: (change: Partial<AiApplication>) => void) {
  const [deployment, setDeployment] = useState<SaasDeployment>();
  const [startError, setStartError] = useState('');
  const latest = useLatest(onActive);
  // Bookkeeping that must not cause a render. The request key is fixed for the whole mount, so a
  // retry sends the same key as the first attempt.
  const visit = useRef({ left: false, starting: false, started: false, failing: false, requestKey: newRequestKey() }).current;

  function take(next: SaasDeployment) {
    if (next.status === 'active') {
      // Without a deployment address, `entryPage` is left out of the change instead of being set
      // to an empty value.
      const address = next.deploymentUrl && { entryPage: next.deploymentUrl };
      latest.current({ ...address, deploymentStatus: 'active', installationStatus: 'active', deploymentError: undefined });
    }
    setDeployment(next);
  }

  /** A failure is reported once, not on every poll. */
  async function loadDeploymentState() {
    // Errors are caught here, so the promise still resolves and polling goes on after a failed
    // request.
    try {
      take((await enterpriseApi.getSaasDeploymentState(id)).deployment);
      visit.failing = false;
    } catch (error) {
      if (!visit.failing && !visit.left) toast.error(sentenceOf(error, '应用部署状态加载失败'));
      visit.failing = true;
    }
  }

  async function beginSaasDeployment() {
    if (visit.starting) return;
    // `starting` blocks overlapping calls, while `started` stays set so that a failed start is not
    // repeated automatically; only the user's retry runs it again.
    Object.assign(visit, { starting: true, started: true });
    setStartError('');
    try {
      take((await enterpriseApi.startSaasDeployment(id, visit.requestKey)).deployment);
    } catch (error) {
      if (visit.left) return;
      setStartError(sentenceOf(error, '应用部署启动失败'));
      reportFailure(error, { feature: 'saas_deployment', operation: 'start_deployment', taskId: id });
    } finally {
      visit.starting = false;
    }
  }

  useEffect(() => {
    // Set again on each run, because React's strict mode runs the cleanup and then the effect a
    // second time in development.
    visit.left = false;
    void loadDeploymentState();
    return () => {
      visit.left = true;
    };
  }, []);

  const status = deployment?.status;
  useEffect(() => {
    if (status === 'pending' && manager && !visit.started) void beginSaasDeployment();
  }, [status, manager]);

  // A plain member also polls while waiting for a manager to start the deployment.
  const waiting = status === 'provisioning' || (status === 'pending' && !manager);
  useEffect(() => {
    if (!waiting) return;
    let timer: ReturnType<typeof setTimeout>;
    let ended = false;
    const pollLater = () => {
      // The next timer starts only after the previous load has settled, so slow answers never
      // overlap. `ended` covers a load still in flight at cleanup, which `clearTimeout` cannot
      // stop.
      if (!ended) timer = setTimeout(() => loadDeploymentState().then(pollLater), pollMs);
    };
    pollLater();
    return () => {
      ended = true;
      clearTimeout(timer);
    };
  }, [waiting]);

  return { status, startError, beginSaasDeployment };
}
