import type { StepLocator } from '../../../../../common/skill/pageOperations';
import { listOf } from '../../../../../common/skill/values';
import { Button } from '../../../kit';
import { withoutKeys } from './dynamicValues';
import { ChoiceInput, DeleteButton, TextInput } from './fields';
import { FieldRow, Folded, Note, PanelSectionCard } from './panels';

const maxFallbacks = 5;
const scopes = { page: '整个页面', loopItem: '当前列表项', dialog: '当前弹窗' };

interface Props {
  locator: StepLocator;
  onChange(locator: StepLocator): void;
}

/** The locator's raw fields, for correcting them by hand. */
export function LocatorFields({ locator, dynamicContent, onChange }: Props & { dynamicContent?: boolean }) {
  const change = (patch: StepLocator) => onChange({ ...locator, matchPolicy: locator.matchPolicy || 'unique', ...patch });
  const plain = (field: 'css' | 'ariaLabel' | 'placeholder' | 'xpath' | 'role' | 'labelText', label: string, hint: string) => (
    <TextInput label={label} helperText={hint} value={locator[field]} onValueChange={text => change({ [field]: text })} />
  );
  // The runner prefers the recorded texts, so a typed text has to replace them.
  const changeText = (text: string) =>
    onChange({ ...withoutKeys(locator, 'domText', 'textStable', 'textVolatile'), matchPolicy: locator.matchPolicy || 'unique', text });
  return (
    <Folded
      title="系统定位信息（通常无需修改）"
      note={dynamicContent ? '系统按页面结构找字段，每次读取当前页面的新内容' : '由“选择元素”自动生成；定位失败时再展开查看'}
    >
      <FieldRow>
        {dynamicContent ? (
          <TextInput
            label="选择时的示例内容"
            helperText="仅用于确认选对字段，不参与定位"
            value={locator.sampleText || locator.text}
            slotProps={{ htmlInput: { readOnly: true } }}
          />
        ) : (
          <TextInput label="页面文字" helperText="页面上看得到的文字" value={locator.text} onValueChange={changeText} />
        )}
        {plain('css', '页面定位路径', '系统用于精确找到这个元素')}
      </FieldRow>
      <FieldRow>
        {plain('ariaLabel', '按钮或图标的内部名称', '没有可见文字时使用')}
        {plain('placeholder', '输入框内的灰色提示', '仅输入框可能会有')}
      </FieldRow>
      <Folded title="高级设置（仅定位失败时使用）" note="适用于弹窗、列表行、iframe 或页面结构经常变化的情况">
        {plain('xpath', 'XPath（备用）', 'CSS 不稳定时使用')}
        <FieldRow>
          {plain('role', '控件角色', '如 button、textbox、checkbox')}
          {plain('labelText', '关联字段标签', '如“姓名”“手机号”')}
        </FieldRow>
        <ChoiceInput
          label="只在什么范围内查找"
          helperText="弹窗或列表中有同名按钮时使用"
          value={locator.scope || 'page'}
          options={scopes}
          onValueChange={scope => onChange(scope === 'page' ? withoutKeys(locator, 'scope') : { ...locator, scope })}
        />
        <FieldRow>
          <TextInput
            label="iframe 地址（可选）"
            helperText="通常由选择元素自动记录"
            value={locator.frameUrl}
            onValueChange={frameUrl => change({ frameUrl, inFrame: frameUrl !== '' })}
          />
          <ChoiceInput
            label="是否位于 iframe"
            value={locator.inFrame === true}
            options={{ false: '否', true: '是' }}
            onValueChange={inFrame => onChange({ ...locator, inFrame: inFrame === 'true' })}
          />
        </FieldRow>
        <Fallbacks locator={locator} onChange={onChange} />
      </Folded>
      <Note>系统会先用页面定位路径、文字和无障碍名称缩小范围；仍有多个候选时才应用这里的规则。</Note>
    </Folded>
  );
}

function Fallbacks({ locator, onChange }: Props) {
  const fallbacks = listOf<StepLocator>(locator.fallbacks);
  const write = (next: StepLocator[]) => onChange({ ...locator, fallbacks: next });
  return (
    <PanelSectionCard
      title="备用定位器"
      note="主定位失效时按顺序尝试，最多 5 个"
      action={
        <Button disabled={fallbacks.length >= maxFallbacks} onClick={() => write([...fallbacks, { css: '' }])}>
          添加
        </Button>
      }
    >
      {fallbacks.map((stored, index) => {
        const fallback = stored ?? {};
        const put = (next: StepLocator) => write(fallbacks.with(index, next));
        return (
          <FieldRow key={index}>
            <TextInput label={`备用 ${index + 1} · CSS`} value={fallback.css} onValueChange={css => put({ ...fallback, css })} />
            <TextInput
              label="文字 / 无障碍名称"
              value={fallback.text || fallback.ariaLabel || fallback.domText}
              onValueChange={text => put({ ...withoutKeys(fallback, 'ariaLabel', 'domText'), text })}
            />
            <TextInput label="XPath" value={fallback.xpath} onValueChange={xpath => put({ ...fallback, xpath })} />
            <DeleteButton label={`删除备用定位器 ${index + 1}`} onClick={() => write(fallbacks.toSpliced(index, 1))} />
          </FieldRow>
        );
      })}
    </PanelSectionCard>
  );
}
